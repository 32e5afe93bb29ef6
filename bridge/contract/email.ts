/** Mailboxes, threads, sending and templates. */
import { group, later } from "../operation.ts";

export const email = {
  ...group("email", {
    isConfigured: later<() => boolean>(),
    snippets: later(),
    accounts: later(),
    mailboxes: later(),
    microsoftStatus: later({ channel: "email:microsoft:status" }),
    microsoftConnect: later({ channel: "email:microsoft:connect" }),
    lastUsedAccount: later(),
    configure: later(),
    testConnection: later({ channel: "email:test_connection" }),
    disconnect: later(),
    setSignature: later({ channel: "email:set_signature" }),
    send: later(),
    bulk: later(),
    cancelScheduled: later(),
    saveDraft: later(),
    sendAsList: later({ channel: "email:send_as:list" }),
    sendAsAdd: later({ channel: "email:send_as:add" }),
    sendAsRemove: later({ channel: "email:send_as:remove" }),
    syncNow: later({ fill: (account) => [account ?? null] }),
    threads: later(),
    threadMessages: later(),
    patchThread: later(),
    deleteThread: later(),
    unreadCount: later<() => number>(),
    messageBody: later(),
    listAttachments: later({ channel: "email:list_attachments" }),
    downloadAttachment: later({ channel: "email:download_attachment" }),
    openAttachment: later({ channel: "email:open_attachment" }),
    saveAttachmentAs: later({ channel: "email:save_attachment_as" }),
  }),
  sendAs: group("email:sendAs", {
    list: later(),
  }),
};

export const emailTemplates = group("email_templates", {
  list: later(),
  get: later(),
  create: later(),
  update: later(),
  delete: later(),
});

export const emailSuppressions = group("emailSuppressions", {
  list: later(),
  add: later(),
  remove: later(),
});

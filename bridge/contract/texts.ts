/** Text messages and their templates. */
import { group, later, orNull } from "../operation.ts";

export const sms = {
  ...group("sms", {
    list: later(),
    threads: later(),
    unreadCount: later(),
    markRead: later(),
    send: later({ fill: (to, body, ...rest) => [to, body, ...orNull(rest, 4)] }),
    uploadMedia: later(),
    bulk: later({ fill: (ids, body, ...rest) => [ids, body, ...orNull(rest, 2)] }),
    listScheduled: later(),
    cancelScheduled: later(),
    deleteThread: later(),
    pollInbound: later(),
    media: later(),
  }),
  templates: group("sms-templates", {
    list: later(),
    create: later(),
    update: later(),
    delete: later(),
  }),
};

export const smsOptOuts = group("smsOptOuts", {
  list: later(),
  add: later(),
  remove: later(),
});

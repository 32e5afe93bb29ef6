import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import type { NewMailbox } from "../../../bridge/contract/email.ts";
import { deliver, mailServer, rawMail } from "../../../service/email/testing.ts";
import { settingKey } from "../../account/user-settings.ts";
import { getDb, initDb } from "../../store/db.ts";
import { setSetting } from "../../store/settings.ts";
import { loseReplies, testDesktop } from "../testing.ts";
import { isInsideFolder, isRiskyFile, safeAttachmentPath } from "./file-names.ts";
import { registerEmailHandlers } from "./index.ts";

const folder = mkdtempSync(join(tmpdir(), "halvery-desktop-"));
initDb(folder);
afterAll(() => {
  getDb().close();
  rmSync(folder, { recursive: true });
});

async function desktop() {
  vi.stubEnv("HALVERY_DATA_DIR", folder);
  const shell = {
    openExternal: vi.fn(async (_url: string) => {}),
    showInFolder: vi.fn(async (_path: string) => {}),
    saveAs: vi.fn(async (name: string) => `/chosen/${name}`),
  };
  const { api, client, service } = await testDesktop((endpoint) =>
    registerEmailHandlers(endpoint, shell),
  );
  return { api, client, service, shell };
}

test.each([
  ["../../evil.exe", "evil.exe"],
  ["C:\\\\temp\\\\a?.txt", "a_.txt"],
  ["con.txt", "_con.txt"],
  ["com¹", "_com¹"],
  [" ..hidden.. ", "hidden"],
  ["a\u0000b\nc..pdf", "a_b_c.pdf"],
  ["invoice\u202efdp.exe", "invoicefdp.exe"],
  ["", "attachment"],
  ["...", "attachment"],
  [`${"x".repeat(246)}.pdf`, `${"x".repeat(196)}.pdf`],
])("an attachment with the name %j is stored as %j", (name, stored) => {
  expect(safeAttachmentPath("/data/attachments", name)).toBe(`/data/attachments/${stored}`);
});

test.each(["a.exe", "a.EXE. ", "b.desktop", "c.pdf.js", "d.AppImage", "e.jnlp", "f.rdp"])(
  "%s is never opened",
  (name) => {
    expect(isRiskyFile(name)).toBe(true);
  },
);

test.each(["/data/x/../../etc", "/data/x", "/data/xy/a", "/data/x/a\0"])(
  "%j is outside",
  (path) => {
    expect(isInsideFolder("/data/x", path)).toBe(false);
  },
);

test.skipIf(!mailServer)(
  "a mailbox can be connected, its attachments opened, and emails sent from it",
  async () => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    const { api, shell } = await desktop();
    const own = mailServer?.mailbox("desk@shop.test");
    if (!own) return;
    const { email_address: email, ...servers } = own;
    expect(await api.email.isConfigured()).toBe(false);
    await expect(
      api.email.configure({ ...servers, email, password: "wrong" }),
    ).rejects.toMatchObject({
      code: "EMAIL_CONNECT_FAILED",
      message: expect.stringMatching(/^IMAP: Authentication failed — check/),
    });
    await expect(api.email.configure({ ...servers, email, smtp_port: 1 })).rejects.toThrow(
      "SMTP: No mail server answers at this port.",
    );
    await expect(
      api.email.configure({ ...servers, email, imap_host: "auth.invalid" }),
    ).rejects.toThrow("IMAP: There is no server of this name, or no internet connection.");
    expect(await api.email.mailboxes()).toEqual([]);

    const account = await api.email.configure({ ...servers, email });
    expect(account).toMatchObject({ email, has_server_password: true, microsoft: false });
    await api.email.disconnect(account.id);
    const again = await api.email.configure({ ...servers, email: "DESK@shop.test" });
    expect(again.id).toBe(account.id);

    const type = 'multipart/mixed; boundary="x"';
    const file = (name: string, text: string) =>
      `--x\r\nContent-Type: text/plain; name="${name}"\r\n\r\n${text}\r\n`;
    const parts = [file("A.txt", "one"), file("a.txt", "two"), file("../run.sh", "three"), "--x--"];
    await deliver(email, rawMail({ Subject: "Files", "Content-Type": type }, parts.join("")));
    expect(await api.email.syncNow()).toEqual({ inserted: 1, errors: [], needs_password: [] });
    const { threads } = await api.email.threads({ search: "files" });
    const files = await api.email.listAttachments(threads[0]?.latest_message_id ?? "");
    expect(files.map(({ filename }) => filename)).toEqual(["A.txt", "a.txt", "../run.sh"]);
    const [first, second, script] = await Promise.all(
      files.map(async ({ id }) => (await api.email.downloadAttachment(id)).local_path ?? ""),
    );
    expect([first, second].map((path) => readFileSync(path ?? "", "utf8").trim())).toEqual([
      "one",
      "two",
    ]);
    const bytes = await api.email.attachmentBytes(files[1]?.id ?? "");
    expect(Buffer.from(bytes).toString().trim()).toBe("two");
    expect(dirname(dirname(script ?? ""))).toBe(join(folder, "attachments"));
    expect(await api.email.openAttachment(files[2]?.id ?? "")).toEqual({
      ok: true,
      revealed: true,
    });
    expect(shell.openExternal).not.toHaveBeenCalled();
    expect(await api.email.saveAttachmentAs(files[2]?.id ?? "")).toBe("/chosen/run.sh");

    await api.email.sendAsAdd({
      account_id: again.id,
      email: " sales@shop.test ",
      display_name: "Sales",
    });
    await expect(
      api.email.sendAsAdd({ account_id: again.id, email: "desk@shop.test" }),
    ).rejects.toMatchObject({
      code: "SEND_AS_DUPLICATE",
    });
    await api.email.setSignature({
      account_id: again.id,
      signature_text: "Maya",
      signature_html: "<b>Maya</b>",
      before: {},
    });
    setSetting(await settingKey("email"), " maya@home.test ");
    const sent = await api.email.send({
      to: "Ada <ADA@far.test>",
      subject: "Hi",
      body: "Hello",
      from_email: "sales@shop.test",
      track_opens: true,
    });
    const answered = (await api.email.threads()).threads[0];
    expect(answered).toMatchObject({ latest_message_id: sent.email_id, from_name: "Sales" });
    expect(await api.email.messageBody(sent.email_id)).toEqual({
      body_text: "Hello\n\nMaya",
      body_html: expect.stringContaining("<b>Maya</b>"),
    });
    expect((await api.email.threadMessages(answered?.thread_id ?? ""))[0]).toMatchObject({
      // Tracking is off, because recipients couldn't load the picture from this computer.
      track_opens: 0,
      reply_to: JSON.stringify([{ email: "maya@home.test" }]),
    });
    expect(await api.email.lastUsedAccount({ email: "ada@far.test" })).toEqual({
      account_id: again.id,
    });
  },
);

test.skipIf(!mailServer)(
  "an email whose reply was lost is sent once, even if the user presses Send again",
  async () => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    vi.spyOn(console, "warn").mockImplementation(() => {});
    const { api, service } = await desktop();
    const { email_address: email = "", ...servers } = mailServer?.mailbox("lost@shop.test") ?? {};
    await api.email.configure({ ...servers, email } as NewMailbox);
    let isAway = true;
    loseReplies(service, ({ url }) => isAway && url.endsWith("/email-messages"));
    const send = () => api.email.send({ to: "ada@far.test", subject: "Ok", body: "Ok" });
    const count = async () => (await api.email.threads()).threads.length;
    await expect(send()).rejects.toMatchObject({ code: "NETWORK" });
    await expect(send()).rejects.toMatchObject({ code: "NETWORK" });
    isAway = false;
    await send();
    expect(await count()).toBe(1);
    await send();
    expect(await count()).toBe(2);
  },
);

import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { silence } from "../../../service/core/providers/twilio-calls-testing.ts";
import { fakeTwilio } from "../../../service/core/providers/twilio-testing.ts";
import type { Credentials } from "../../../shell/shell.ts";
import { getDb, initDb } from "../../store/db.ts";
import { loseReplies, testDesktop } from "../testing.ts";
import { registerPhoneHandlers } from "./index.ts";

const folder = mkdtempSync(join(tmpdir(), "halvery-phone-"));
beforeAll(() => void initDb(folder));
afterAll(() => {
  getDb().close();
  rmSync(folder, { recursive: true });
});

/** Reverses texts instead of encrypting them. */
const reversed = (text: string) => [...text].reverse().join("");
const credentials = {
  available: true,
  encrypt: (text: string) => Buffer.from(reversed(text)),
  decrypt: (bytes: Uint8Array) => reversed(Buffer.from(bytes).toString()),
};

async function desktop(store: Credentials = credentials) {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const twilio = await fakeTwilio(() => new Date());
  vi.stubEnv("TWILIO_URL", twilio.env.TWILIO_URL);
  const register = (endpoint: Parameters<typeof registerPhoneHandlers>[0]) =>
    registerPhoneHandlers(endpoint, { credentials: store });
  return { ...(await testDesktop(register)), twilio };
}

test("an account can be connected with chosen numbers, and disconnecting deletes all its data", async () => {
  const { api, client, twilio } = await desktop();
  const { account_sid: sid, auth_token: token } = twilio.login;
  expect(await api.twilio.balance()).toEqual({ available: false, reason: "not_connected" });
  await expect(api.twilio.previewImport(sid, "0".repeat(32))).rejects.toThrow(
    "Twilio doesn't accept",
  );

  const preview = await api.twilio.previewImport(sid, token);
  expect(preview.numbers.map(({ claim_status }) => claim_status)).toEqual([
    "available",
    "available",
  ]);
  const [first = "", second = ""] = preview.numbers.map((number) => number.sid);
  expect(await api.twilio.connectAccount(sid, token, [first])).toEqual({
    friendly_name: "Shop",
    numbers_imported: 1,
    left: null,
  });
  // If the default number no longer exists when the account is connected again, another one becomes the default.
  twilio.numbers.delete("+14165550100");
  await api.twilio.connectAccount(sid, token, [second]);
  const sender = { phone_number: "+18885550100", is_default: 1 };
  expect(await api.twilio.numbers.list()).toEqual([expect.objectContaining(sender)]);
  expect(await api.twilio.balance(true)).toMatchObject({ available: true, balance: "12.3" });
  const [kept] = client.account.all("SELECT hex(auth_token) AS token FROM twilio_accounts");
  expect(kept).not.toEqual({ token: Buffer.from(token).toString("hex").toUpperCase() });

  await api.twilio.disconnectAccount();
  expect(await api.twilio.numbers.list()).toEqual([]);
  expect(client.account.all("SELECT id FROM twilio_accounts")).toEqual([]);
});

test("numbers can be added, bought, sorted and released, and there is always one default", async () => {
  const { api, service, twilio } = await desktop();
  const { account_sid: sid, auth_token: token } = twilio.login;
  await api.twilio.connectAccount(sid, token, []);
  const first = await api.twilio.numbers.add(" +14165550100 ", " Shop ");
  expect(first).toMatchObject({ phone_number: "+14165550100", label: "Shop", is_default: 1 });
  await expect(api.twilio.numbers.add("+1416555010", "")).rejects.toThrow(
    "isn't on your Twilio account",
  );
  await expect(api.twilio.numbers.add("4165550100", "")).rejects.toThrow("E.164");

  const { numbers, monthly_price } = await api.numbers.search({ type: "local" });
  expect(monthly_price).toEqual({ amount: "1.15", currency: "USD" });
  const buy = () => api.numbers.purchase(numbers[0]?.phone_number ?? "");
  let isLost = true;
  loseReplies(service, ({ url }) => isLost && url.endsWith("/purchase"));
  await expect(buy()).rejects.toThrow();
  isLost = false;
  twilio.state = "away";
  // The number was bought by the first request, so the second one doesn't need Twilio.
  const bought = await buy();
  twilio.state = "there";
  expect(bought).toMatchObject({
    needs_a2p_registration: true,
    needs_tollfree_verification: false,
  });
  await api.twilio.numbers.reorder([bought.number.id, first.id]);
  await api.twilio.numbers.setDefault(bought.number.id);
  const listed = async () =>
    (await api.twilio.numbers.list()).map(({ id, is_default }) => [id, is_default]);
  expect(await listed()).toEqual([
    [bought.number.id, 1],
    [first.id, 0],
  ]);
  expect(await api.numbers.promote(bought.number.id)).toEqual({ ok: true, promoted: false });
  await api.numbers.release(bought.number.id);
  expect(await listed()).toEqual([[first.id, 1]]);
  await expect(api.twilio.numbers.setDefault(bought.number.id)).rejects.toThrow("not found");
});

test("the voicemail greeting of a number can be recorded by phone, uploaded, or a text", async () => {
  const { api, service, twilio } = await desktop();
  const { account_sid: sid, auth_token: token } = twilio.login;
  await api.twilio.connectAccount(sid, token, []);
  const { id } = await api.twilio.numbers.add("+14165550100", null);
  await api.twilio.numbers.updateGreetingText(id, {
    voicemail_greeting_text: "Hello",
    before: {},
  });
  await api.twilio.numbers.recordGreeting(id, "+14165550111");
  service.setTime(10_000);
  await service.service.tick();
  const greeting = async () => (await api.twilio.numbers.list())[0] ?? ({} as never);
  const fetchGreeting = async () => {
    const address = `http://service/voicemail-greeting/${id}.mp3`;
    return Buffer.from(await (await service.service.fetch(new Request(address))).bytes());
  };
  const { voicemail_greeting_url: first } = await greeting();
  expect(await fetchGreeting()).toEqual(silence(5));

  const upload = (sound: Buffer) =>
    api.twilio.numbers.uploadGreetingAudio(id, sound.toString("base64"), "audio/mpeg");
  await expect(upload(Buffer.from("ID3 and nothing to hear"))).rejects.toThrow("MP3 or WAV");
  await upload(silence(2));
  expect((await greeting()).voicemail_greeting_url).not.toBe(first);
  expect(await fetchGreeting()).toEqual(silence(2));
  await api.twilio.numbers.clearGreetingAudio(id);
  expect(await greeting()).toMatchObject({
    voicemail_greeting_text: "Hello",
    voicemail_greeting_url: null,
  });
});

test("a number can belong to only one account of the service", async () => {
  const { api, service, twilio } = await desktop();
  const sids = [...twilio.numbers.values()].map(({ sid }) => sid);
  const other = await service.signUp("maya@shop.test");
  await other.call("POST", "/twilio-numbers/connect", { ...twilio.login, selected_sids: sids });
  const { account_sid: sid, auth_token: token } = twilio.login;
  const { numbers } = await api.twilio.previewImport(sid, token);
  expect(numbers[0]).toMatchObject({
    claim_status: "claimed_by_other",
    claimed_by_email: "maya@shop.test",
  });
  await expect(api.twilio.connectAccount(sid, token, sids)).rejects.toThrow("another Halvery");
});

test("the token of this computer's own connection is stored encrypted", async () => {
  const { api, twilio } = await desktop();
  const { account_sid: sid, auth_token: token } = twilio.login;
  expect(await api.twilio.status()).toMatchObject({ configured: false, canSend: false });
  const status = await api.twilio.saveCredentials(sid, token, "+14165550100");
  expect(status).toMatchObject({ configured: true, accountType: "Full", canSend: true });
  expect(await api.twilio.saveCredentials(sid, "wrong", "+14165550100")).toMatchObject({
    accountType: "Unknown",
    canSend: false,
    lastError: "Twilio's words for 20003",
  });
  expect(await api.twilio.disconnect()).toMatchObject({ configured: false, accountType: null });
});

test("without a credential store, the token isn't stored", async () => {
  const { api } = await desktop({ ...credentials, available: false });
  await expect(api.twilio.saveCredentials("AC1", "secret", "+14165550100")).rejects.toThrow(
    "Nothing was stored.",
  );
  expect(await api.twilio.status()).toMatchObject({ accountType: null });
});

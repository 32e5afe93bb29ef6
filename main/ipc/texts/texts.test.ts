import { expect, test, vi } from "vitest";
import { HOUR_MS } from "../../../domain/durations.ts";
import { insert } from "../../../service/core/store/account.ts";
import { WorkerApiError } from "../../account/worker-api.ts";
import { loseReplies, testDesktop } from "../testing.ts";
import { registerTextsHandlers } from "./index.ts";
import { checkSmsPictureIds, smsMediaJson, toSendError } from "./sending.ts";

const ADA = "+14165550111";
const BOB = "+14165550112";

test("a conversation has its contact, its unread texts, and whether it has only bulk sends", async () => {
  const { api, client } = await testDesktop(registerTextsHandlers);
  const { body } = await client.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ada",
    phone: BOB,
    phone_secondary: ADA,
  });
  const ada = body.contact.id;
  const text = (fields: object) =>
    client.account.write((tx) =>
      insert(tx, "sms_messages", { direction: "outbound", status: "sent", body: "", ...fields }),
    );
  const many = { created_at: "2027-03-01T08:00:00.000Z", sent_at: "2027-03-01T08:00:00.000Z" };
  text({ thread_key: `c:${ada}`, contact_id: ada, to_number: ADA, body: "Sale", ...many });
  text({ thread_key: "p:1", to_number: BOB, body: "Sale", ...many });
  const rows = async () =>
    Object.fromEntries((await api.sms.threads()).map((thread) => [thread.thread_key, thread]));
  expect(await rows()).toMatchObject({
    [`c:${ada}`]: { is_mass: 1, has_inbound: 0, phone: ADA, first_name: "Ada" },
    "p:1": { is_mass: 1, phone: BOB, first_name: null },
  });

  const sent_at = "2027-03-01T08:30:00.000Z";
  const reply = { direction: "inbound", status: null, body: "Yes", from_number: "416 555-0111" };
  text({ thread_key: `c:${ada}`, contact_id: ada, sent_at, ...reply });
  expect((await api.sms.threads())[0]).toEqual({
    thread_key: `c:${ada}`,
    contact_id: ada,
    first_name: "Ada",
    last_name: null,
    avatar_color: null,
    phone: "416 555-0111",
    last_body: "Yes",
    last_direction: "inbound",
    last_sent_at: sent_at,
    last_arrival: expect.any(String),
    unread_count: 1,
    has_inbound: 1,
    is_mass: 0,
  });
  expect(await api.sms.unreadCount()).toBe(1);
  // The user has only seen the texts up to this time, so the reply stays unread.
  await api.sms.markRead(`c:${ada}`, many.created_at);
  expect(await api.sms.unreadCount()).toBe(1);
  await api.sms.markRead(`c:${ada}`);
  expect(await api.sms.unreadCount()).toBe(0);
  expect((await api.sms.list({ threadKey: `c:${ada}` })).map(({ body }) => body)).toEqual([
    "Yes",
    "Sale",
  ]);
});

test("if a text can't be sent, the error has the reason", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { api } = await testDesktop(registerTextsHandlers);
  const message = "No phone number yet. Add one in Settings → Phone numbers.";
  await expect(api.sms.send(ADA, "Hi")).rejects.toMatchObject({ code: "SEND_REFUSED", message });
  await expect(api.sms.send(ADA, "")).rejects.toThrow("Recipient and message body are required");
  await expect(api.sms.bulk([], "Hi")).rejects.toThrow("Pick at least one recipient.");
  await expect(api.sms.media("m1", 10)).rejects.toThrow("Bad media request");
  const picture = { data_b64: "iVBORw0KGgo=", mime: "image/png" };
  expect(await api.sms.uploadMedia(picture)).toMatchObject({ code: "MMS_UNAVAILABLE" });
  expect(await api.sms.uploadMedia({ ...picture, mime: "image/webp" })).toMatchObject({
    code: "BAD_REQUEST",
  });
});

test("a text whose reply was lost isn't sent again", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { api, client, service } = await testDesktop(registerTextsHandlers);
  const lostUrls = new Set<string>();
  loseReplies(service, ({ url }) => {
    if (lostUrls.has(url) || !url.includes("/sms-messages")) return false;
    return lostUrls.add(url);
  });
  const message = "No phone number yet. Add one in Settings → Phone numbers.";
  await expect(api.sms.send(ADA, "Hi")).rejects.toMatchObject({ code: "SEND_REFUSED", message });

  const contact = client.account.write((tx) => {
    insert(tx, "twilio_numbers", { phone_number: "+14165550100" });
    insert(tx, "twilio_accounts", { account_sid: "AC1", auth_token: new Uint8Array(), is_main: 1 });
    return insert(tx, "contacts", { first_name: "Ada", phone: ADA });
  });
  expect(await api.sms.bulk([contact], "Sale")).toMatchObject({ queued: 1 });
  expect((await api.sms.list()).map(({ body }) => body).sort()).toEqual(["Hi", "Sale"]);
});

test("pressing Send again after a lost reply sends nothing twice, but after a reply it sends a new text", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { api, client, service } = await testDesktop(registerTextsHandlers);
  const contact = client.account.write((tx) => {
    insert(tx, "twilio_numbers", { phone_number: "+14165550100" });
    insert(tx, "twilio_accounts", { account_sid: "AC1", auth_token: new Uint8Array(), is_main: 1 });
    return insert(tx, "contacts", { first_name: "Ada", phone: ADA });
  });
  let isAway = true;
  loseReplies(service, () => isAway);
  const at = new Date(service.service.now().getTime() + HOUR_MS).toISOString();
  const press = () =>
    Promise.allSettled([
      api.sms.send(ADA, "Ok", contact, null, at),
      api.sms.bulk([contact], "Sale"),
    ]);
  const states = async () => (await press()).map(({ status }) => status);
  expect(await states()).toEqual(["rejected", "rejected"]);
  isAway = false;
  expect(await states()).toEqual(["fulfilled", "fulfilled"]);
  expect(await api.sms.list()).toHaveLength(2);
  expect(await states()).toEqual(["fulfilled", "fulfilled"]);
  expect(await api.sms.list()).toHaveLength(4);
});

test("templates can be created, changed and deleted", async () => {
  const { api } = await testDesktop(registerTextsHandlers);
  const first = await api.sms.templates.list();
  expect(first[0]?.name).toBe("Initial outreach");
  const { id } = await api.sms.templates.create({ name: " Late ", body: " Hi {{first_name}} " });
  await api.sms.templates.update(id, { body: "Hello", before: {} });
  const last = (await api.sms.templates.list()).at(-1);
  expect(last).toMatchObject({ id, name: "Late", body: "Hello" });
  await api.sms.templates.delete(id);
  expect(await api.sms.templates.list()).toEqual(first);
});

const picture = (n: number, ending = "jpg") => `0190000${n}-0000-7000-8000-000000000000.${ending}`;

test("only ids of pictures that the service has created are accepted", () => {
  expect(checkSmsPictureIds([picture(1), picture(1), "x.jpg", 4, picture(2, "svg")])).toEqual([
    picture(1),
  ]);
  expect(() => checkSmsPictureIds(Array(4).fill(picture(1)))).toThrow("at most 3");
  expect(smsMediaJson([{ index: 1, content_type: "b" }, { content_type: "a" }])).toBe(
    '[{"content_type":"a"},{"content_type":"b"}]',
  );
  expect(smsMediaJson([])).toBeNull();
});

test.each([
  [402, "HTTP_ERROR", "INSUFFICIENT_CREDIT", "Insufficient credit"],
  [403, "HTTP_ERROR", "CONTACT_OPTED_OUT", "Contact opted out"],
  [
    400,
    "INTERNATIONAL_NOT_SUPPORTED",
    "INTERNATIONAL_NOT_SUPPORTED",
    "International SMS not supported",
  ],
  [400, "INVALID_BODY", "INVALID_BODY", "HTTP 400"],
])("an error with %i %s", (status, serviceCode, code, message) => {
  const error = new WorkerApiError(status, serviceCode, `HTTP ${status}`, {});
  expect(toSendError(error)).toMatchObject({ code, message });
});

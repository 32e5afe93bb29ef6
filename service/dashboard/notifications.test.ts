import { expect, test } from "vitest";
import { insert } from "../core/store/account.ts";
import { actingAs } from "../core/store/acting.ts";
import { recordChange } from "../core/store/change.ts";
import { testService } from "../testing.ts";

test("each new text is returned once, and none from before the first request", async () => {
  const service = testService();
  const { call, account } = await service.signUp();
  const receive = (body: string) =>
    account.write((tx) => {
      const contact_id = insert(tx, "contacts", { first_name: "Sam", last_name: null });
      insert(tx, "sms_messages", { thread_key: "c:1", direction: "inbound", contact_id, body });
    });
  let cursor: Record<string, string> = {};
  const ask = async () => {
    const { body } = await call<{ cursor: typeof cursor; sms: object[] }>(
      "GET",
      `/notifications/since?${new URLSearchParams(cursor)}`,
    );
    cursor = body.cursor;
    return body.sms;
  };

  receive("old");
  service.setTime(1);
  expect(await ask()).toEqual([]);
  receive("in the same millisecond as the question");
  service.setTime(1000);
  expect(await ask()).toEqual([
    { from: "Sam", preview: "in the same millisecond as the question", thread_key: "c:1" },
  ]);
  expect(await ask()).toEqual([]);
});

test("users get no notification of meetings that they booked, or voicemails that they heard", async () => {
  const service = testService();
  const { call, account } = await service.signUp();
  const guest = { kind: "guest", id: "t", name: "Site visit" } as const;
  const voicemail = { direction: "inbound", status: "voicemail" };
  account.write((tx) => {
    for (const [by, name] of [[undefined, "My own"] as const, [guest, "A guest's"] as const]) {
      recordChange(actingAs(tx, by), {
        entity: "task",
        id: "t",
        action: "booked",
        metadata: { name },
      });
    }
    insert(tx, "calls", { ...voicemail, from_number: "new" });
    insert(tx, "calls", { ...voicemail, from_number: "heard", voicemail_read_at: tx.now });
  });
  service.setTime(1);
  const { body } = await call("GET", "/notifications/since?calls=2020-01-01T09:00:00Z");
  expect(body).toMatchObject({
    bookings: [{ action: "booked", name: "A guest's" }],
    calls: [{ from: "new", left_message: 1 }],
  });
});

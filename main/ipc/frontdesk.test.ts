import { expect, test, vi } from "vitest";
import type { FollowupRule } from "../../domain/api/frontdesk.ts";
import { registerFrontdeskHandlers } from "./frontdesk.ts";
import { testDesktop } from "./testing.ts";

test("the page can read and change the settings of the receptionist", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { api } = await testDesktop(registerFrontdeskHandlers);
  const { template } = await api.frontdesk.briefGet();
  const saved = await api.frontdesk.briefSave({ brief: template.brief, before: {} });
  // The editor compares both as JSON texts, so the order of the keys must stay.
  expect(JSON.stringify(saved.brief)).toBe(JSON.stringify(template.brief));
  expect(saved.readiness.missing[0]).toMatch(/ElevenLabs/);

  const days: Record<string, [string, string][]> = { 1: [["09:00", "17:00"]] };
  expect(await api.frontdeskSettings.update({ hours: { days }, before: {} })).toMatchObject({
    hours: { days },
  });
  expect(await api.frontdeskSettings.update({ hours: null, before: {} })).toMatchObject({
    hours: null,
  });

  const rule: Omit<FollowupRule, "id"> = {
    outcome: "callback",
    action_type: "create_task",
    action_body: "Call back",
    delay_hours: 0,
    enabled: true,
    playbook_key: null,
  };
  await api.ilvy.upsertFollowupRule({ ...rule, before: {} });
  expect(await api.ilvy.listFollowupRules()).toMatchObject([rule]);
  await api.ilvy.deleteFollowupRule("callback", null);
  expect(await api.ilvy.listFollowupRules()).toEqual([]);

  expect(await api.aiCalls.list(50, 0)).toEqual({
    calls: [],
    limit: 50,
    offset: 0,
    has_more: false,
  });
  expect(await api.aiCalls.recordingBlob("gone")).toMatchObject({ ok: false, code: "NOT_FOUND" });
  await expect(api.voice.ilvyOutbound("gone")).rejects.toThrow("Connect your ElevenLabs account");
});

/** Props of `PlayButton` for the recordings of calls. */
import { apiClient } from "../../api/client.ts";
import type { Sound } from "./player.ts";

export const recordingOf = (callId: string) => ({
  of: `call:${callId}`,
  load: async (): Promise<Sound> => ({ bytes: await apiClient.voicemail.recording(callId) }),
});

const MISSING: Partial<Record<string, string>> = {
  RECORDING_NOT_READY: "Still processing — try again in a few seconds.",
  NO_RECORDING: "No recording for this call.",
};

/** For a call that the AI receptionist took or made. */
export const agentRecordingOf = (callId: string) => ({
  of: `ai:${callId}`,
  async load(): Promise<Sound> {
    const reply = await apiClient.aiCalls.recordingBlob(callId);
    if (reply.ok) return reply;
    throw new Error(MISSING[reply.code ?? ""] ?? reply.message);
  },
});

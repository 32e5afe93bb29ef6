/** The recording of a call in the log, for its play button. */
import { apiClient } from "../../api/client.ts";

export const recordingOf = (id: string) => ({
  of: `call:${id}`,
  load: async () => ({ bytes: await apiClient.voicemail.recording(id) }),
});

/** Messages that the user can leave on a voicemail. */
import { voicemailDrops } from "../../../bridge/contract/phone.ts";
import type { VoicemailDrop } from "../../../domain/api/phone/calls.ts";
import { workerApi } from "../../account/worker-api.ts";
import { type Endpoint, serve } from "../endpoint.ts";
import { resultOf } from "../result.ts";

export function registerDropsHandlers(endpoint: Endpoint): void {
  serve(endpoint, voicemailDrops, {
    list: () =>
      resultOf("list failed", async () => {
        const reply = await workerApi<{ voicemail_drops: VoicemailDrop[] }>("/voicemail-drops");
        return { drops: reply.voicemail_drops };
      }),
    create: (name) => changeDrop("create failed", "POST", "", { name }),
    rename: (id, name, before) =>
      changeDrop("rename failed", "PATCH", pathOf(id), { name, before: { name: before } }),
    upload: (id, audio) => changeDrop("upload failed", "POST", `${pathOf(id)}/upload`, audio),
    generateIlvy: (id, text) =>
      changeDrop<{ cost_cents: number }>("generate failed", "POST", `${pathOf(id)}/generate-ilvy`, {
        text,
      }),
  });
}

const pathOf = (id: string) => `/${encodeURIComponent(id)}`;

const changeDrop = <More extends object>(
  fallback: string,
  method: "POST" | "PATCH",
  path: string,
  body: object,
) =>
  resultOf(fallback, async () => {
    const { voicemail_drop: drop, ...more } = await workerApi<
      More & { voicemail_drop: VoicemailDrop }
    >(`/voicemail-drops${path}`, { method, body });
    return { drop, ...(more as unknown as More) };
  });

/** Leaves a voicemail drop, in the current call or by a new one. */
import { z } from "zod";
import type { App } from "../../core/area.ts";
import { readBody, text } from "../../core/http/read.ts";
import { callsOf } from "../../core/providers/twilio-calls.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import type { Account } from "../../core/store/account.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";
import { addressOf, hostedFor } from "../answering/hosted.ts";
import { soundPath } from "../answering/rules.ts";
import { followCall } from "../calls/follow-call.ts";
import { twilioFor } from "../connection.ts";
import { deleteHeld } from "../live/held.ts";
import { callSid, otherParty } from "../live/parties.ts";
import { callableNumber, callerNumber } from "../live/prepare-call.ts";
import { storedDrop } from "./sounds.ts";

const drop_id = text(100);
export const dropByCall = z.object({ drop_id, to: text(100), from: text(100).nullish() });
const inCall = z.object({ drop_id, parent_call_sid: callSid });

export function leaveDropRoutes(app: App, service: Service): void {
  app.post("/voicemail-drops/drop-inflight", async (c) => {
    const { drop_id, parent_call_sid } = await readBody(c, inCall);
    const { account } = c.var;
    const instructions = playInstructions(service, account, drop_id);
    const { twilio, party } = await otherParty(service, account, parent_call_sid);
    await writeWhenFree(account, (tx) => deleteHeld(tx, party.sid));
    await callsOf(twilio).redirect(party.sid, instructions);
    return c.json({ child_sid: party.sid, drop_id }, 201);
  });

  app.post("/voicemail-drops/drop", async (c) => {
    const wanted = await readBody(c, dropByCall);
    return c.json(await leaveDrop(service, c.var.account, wanted), 201);
  });
}

export async function leaveDrop(
  service: Service,
  account: Account,
  { drop_id, ...wanted }: z.output<typeof dropByCall>,
) {
  const instructions = playInstructions(service, account, drop_id);
  const { to, from } = account.write((tx) => ({
    to: callableNumber(tx, wanted.to),
    from: callerNumber(tx, wanted.from).phone_number,
  }));
  const calls = callsOf(twilioFor(service, account));
  const { sid: call_sid } = await calls.placeAfterBeep(from, to, instructions);
  await writeWhenFree(account, (tx) => followCall(tx, { call_sid }));
  return { call_sid, to, from, drop_id };
}

function playInstructions(service: Service, account: Account, id: string): string {
  const twilio = twilioFor(service, account);
  const file = storedDrop(account, id).audio_file;
  if (!file) throw refuse("CONFLICT", "Nothing is recorded for this voicemail drop yet.");
  const hosted = hostedFor(account);
  if (!hosted || !(file in JSON.parse(hosted.sounds))) {
    throw refuse("CONFLICT", "This message is still on its way to Twilio. Try again in a minute.");
  }
  return `<Response><Play>${addressOf(twilio, hosted, soundPath(file))}</Play></Response>`;
}

/** Puts the other party of a call on hold, brings it back, or transfers it. */
import { z } from "zod";
import type { Hold, TransferState } from "../../../domain/api/phone/calls.ts";
import type { App } from "../../core/area.ts";
import { check, readBody, text } from "../../core/http/read.ts";
import type { Twilio } from "../../core/providers/twilio.ts";
import { callsOf, type Leg } from "../../core/providers/twilio-calls.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import type { Account } from "../../core/store/account.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";
import { MAX_HOLD_SECONDS } from "../answering/function.ts";
import { addressOf, type Hosted, hostedFor } from "../answering/hosted.ts";
import { clientName } from "../answering/rules.ts";
import { isOver } from "../calls/outcome.ts";
import { connectedTwilio, twilioFor } from "../connection.ts";
import { numbersOf } from "../numbers.ts";
import { deleteHeld, heldParties, storeHeld } from "./held.ts";
import { callableNumber } from "./prepare-call.ts";

export const callSid = text(100).regex(/^CA[0-9a-f]{32}$/i, "is no call");

export function partyRoutes(app: App, service: Service): void {
  app.post("/voice/calls/hold", async (c) => {
    const { call_sid } = await readBody(c, z.object({ call_sid: callSid }));
    const { account } = c.var;
    const { twilio, party, own, address } = await otherParty(service, account, call_sid);
    await writeWhenFree(account, (tx) =>
      storeHeld(tx, party.sid, party.from === own ? party.to : party.from),
    );
    const [waitUrl, action] = ["waiting", "waited"].map((step) => address(`/calls?step=${step}`));
    // The queue has the id of the party's leg as its name.
    await callsOf(twilio).redirect(
      party.sid,
      `<Response><Enqueue waitUrl="${waitUrl}" action="${action}">${party.sid}</Enqueue></Response>`,
    );
    return c.json({ hold_id: party.sid, max_hold_seconds: MAX_HOLD_SECONDS } satisfies Hold);
  });

  app.get("/voice/calls/hold", async (c) => {
    const { account } = c.var;
    const twilio = connectedTwilio(service, account);
    return c.json({ held: twilio ? await heldParties(account, twilio) : [] });
  });

  app.get("/voice/calls/hold/:id", async (c) => {
    const { account } = c.var;
    const id = callSid.safeParse(c.req.param("id"));
    const party = id.success && (await legOf(twilioFor(service, account), id.data));
    const isOurs = party && numbersOf(account).some(({ phone_number: own }) => isOn(party, own));
    if (!isOurs) throw refuse("NOT_FOUND", "Nobody waits under this name.");
    return c.json({ waiting: party.status === "in-progress" });
  });

  app.post("/voice/calls/transfer", async (c) => {
    const wanted = await readBody(c, z.object({ call_sid: callSid, to: text(100) }));
    const { account } = c.var;
    const to = account.write((tx) => callableNumber(tx, wanted.to));
    const { twilio, party, own, address } = await otherParty(service, account, wanted.call_sid);
    if (isOn(party, to)) throw refuse("CONFLICT", "This is the number that you are talking with.");
    const action = address("/calls?step=transferred");
    await writeWhenFree(account, (tx) => deleteHeld(tx, party.sid));
    await callsOf(twilio).redirect(
      party.sid,
      `<Response><Dial callerId="${own}" action="${action}"><Number>${to}</Number></Dial></Response>`,
    );
    return c.json({ transfer_id: party.sid });
  });

  app.get("/voice/calls/transfer/:id", async (c) => {
    const sid = check(callSid, c.req.param("id"), "INVALID_QUERY");
    const called = await callsOf(twilioFor(service, c.var.account)).legsCalledBy(sid);
    return c.json({ state: stateOf(called[0]) });
  });
}

function stateOf(leg: Leg | undefined): TransferState {
  if (leg && ["in-progress", "completed"].includes(leg.status)) return "answered";
  return leg && isOver(leg) ? "unanswered" : "ringing";
}

interface OtherParty {
  twilio: Twilio;
  party: Leg;
  /** The user's number in this call. */
  own: string;
  /** Returns the address of a path at the function. */
  address(path: string): string;
}

/** Finds the other party of a call by the id of the app's own leg. */
export async function otherParty(
  service: Service,
  account: Account,
  sid: string,
): Promise<OtherParty> {
  const twilio = twilioFor(service, account);
  const hosted = hostedFor(account);
  const app = `client:${clientName(account)}`;
  const leg = await legOf(twilio, sid);
  if (!hosted || !leg || (leg.from !== app && leg.to !== app)) {
    throw refuse("NOT_FOUND", "This call isn't one of yours, or is over.");
  }
  const party = await partyOf(twilio, leg);
  if (party?.status !== "in-progress") {
    throw refuse("CONFLICT", "The other side has hung up, or hasn't answered yet.");
  }
  const ownNumber = party.direction === "inbound" ? party.to : party.from;
  return {
    twilio,
    party,
    own: ownNumber,
    address: (path) => addressOf(twilio, hosted as Hosted, path),
  };
}

async function partyOf(twilio: Twilio, leg: Leg): Promise<Leg | undefined> {
  if (leg.parent_call_sid) return legOf(twilio, leg.parent_call_sid);
  // The party has come back from hold.
  const heldCallSid = /^hold:(CA\w+)$/.exec(leg.to)?.[1];
  if (heldCallSid) return legOf(twilio, heldCallSid);
  const called = await callsOf(twilio).legsCalledBy(leg.sid);
  return called.find(({ status }) => status === "in-progress");
}

async function legOf(twilio: Twilio, sid: string): Promise<Leg | undefined> {
  try {
    return await callsOf(twilio).leg(sid);
  } catch (error) {
    if (error instanceof Refusal && error.code === "TWILIO_REFUSED") return undefined;
    throw error;
  }
}

const isOn = ({ from, to }: Leg, phoneNumber: string) => from === phoneNumber || to === phoneNumber;

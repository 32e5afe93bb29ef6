/** The user's ElevenLabs account, and the agent in it. Its key lies sealed. */
import { schedule } from "../../ground/jobs/jobs.ts";
import { type ElevenLabs, elevenLabsOf, isGone } from "../../ground/providers/elevenlabs.ts";
import { Refusal, refuse } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import { type Account, type Tx, update } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { updateAnsweringSoon } from "../../phone/answering/scheduling.ts";

export interface StoredAgent {
  id: string;
  api_key: Uint8Array;
  agent_id: string;
  told: string | null;
  problem: string | null;
  asked_at: string | null;
  /** Until then somebody may pick up whom she has called. */
  calls_until: string | null;
  created_at: string;
}

const CONNECT = "Connect your ElevenLabs account in Settings → Frontdesk first.";

export const storedAgent = (db: Db): StoredAgent | undefined =>
  db.get("SELECT * FROM agent_accounts");

/** Undefined when the saved key can't be read any more, too. */
export function keyOf(service: Service, account: Account): string | undefined {
  const agent = storedAgent(account);
  try {
    return agent && service.secrets.open(agent.api_key, account.id);
  } catch {
    return undefined;
  }
}

export function connectedElevenLabs(service: Service, account: Account): ElevenLabs | undefined {
  const key = keyOf(service, account);
  return key === undefined ? undefined : elevenLabsOf(service.env, key);
}

export function elevenLabsFor(service: Service, account: Account): ElevenLabs {
  const elevenLabs = connectedElevenLabs(service, account);
  if (!elevenLabs) throw refuse("ELEVENLABS_NOT_CONNECTED", CONNECT);
  return elevenLabs;
}

const NO_CREDIT =
  "Your ElevenLabs account has no credit left for Ilvy's calls. Add some there, and she goes on by herself.";

/** Returns the words for what only the user can change. Everything else passes by itself. */
function lastingProblem(failure: unknown): string | undefined {
  if (!(failure instanceof Refusal) || isGone(failure)) return undefined;
  if (failure.code === "INSUFFICIENT_CREDIT") return NO_CREDIT;
  return failure.code === "ELEVENLABS_REFUSED" ? failure.message : undefined;
}

/** Stores what ElevenLabs refuses, or that it refuses nothing any more. Home shows it, and her calls ring the user. */
export function noteAnswer(account: Account, failure?: unknown): void {
  const agent = storedAgent(account);
  const problem = failure ? lastingProblem(failure) : null;
  if (!agent || problem === undefined || agent.problem === problem) return;
  account.write((tx) => {
    update(tx, "agent_accounts", agent.id, { problem });
    updateAnsweringSoon(tx);
  });
}

/** After a change of what the agent has to know: she does with the next call. */
export function tellAgent(tx: Tx): void {
  if (storedAgent(tx)) schedule(tx, { kind: "frontdesk.ask", key: "account", dueAt: tx.now });
}

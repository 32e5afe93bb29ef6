/** The user's ElevenLabs account, and the agent in it. The key is stored encrypted. */
import { schedule } from "../../core/jobs/jobs.ts";
import { type ElevenLabs, elevenLabsOf, isGone } from "../../core/providers/elevenlabs.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, type Tx, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { updateAnsweringSoon } from "../../phone/answering/scheduling.ts";

export interface StoredAgent {
  id: string;
  api_key: Uint8Array;
  agent_id: string;
  // The hash of the setup that the agent has.
  told: string | null;
  problem: string | null;
  asked_at: string | null;
  /** Until then, somebody whom the agent has called may pick up. */
  calls_until: string | null;
  created_at: string;
}

const CONNECT = "Connect your ElevenLabs account in Settings → Frontdesk first.";

export const storedAgent = (db: Db): StoredAgent | undefined =>
  db.get("SELECT * FROM agent_accounts");

/** Returns undefined also if the saved key can't be read any more. */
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

/** Returns a message for a problem that only the user can fix. Other problems pass by themselves. */
function lastingProblem(failure: unknown): string | undefined {
  if (!(failure instanceof Refusal) || isGone(failure)) return undefined;
  if (failure.code === "INSUFFICIENT_CREDIT") return NO_CREDIT;
  return failure.code === "ELEVENLABS_REFUSED" ? failure.message : undefined;
}

/**
 * Stores the present problem with ElevenLabs, or that there is none any more. Home shows it, and calls for the agent
 * ring the user.
 */
export function storeAgentProblem(account: Account, failure?: unknown): void {
  const agent = storedAgent(account);
  const problem = failure ? lastingProblem(failure) : null;
  if (!agent || problem === undefined || agent.problem === problem) return;
  account.write((tx) => {
    update(tx, "agent_accounts", agent.id, { problem });
    updateAnsweringSoon(tx);
  });
}

/** Call this after changing what the agent has to know, so that it applies to the next call. */
export function updateAgentSoon(tx: Tx): void {
  if (storedAgent(tx)) schedule(tx, { kind: "frontdesk.ask", key: "account", dueAt: tx.now });
}

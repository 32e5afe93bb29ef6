/** Checks whether the agent can speak for the business. */
import type { FrontdeskBrief } from "../../../domain/api/frontdesk.ts";
import { refuse } from "../../core/refusal.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { numbersOf } from "../../phone/numbers.ts";
import { gapsIn, savedBrief } from "../brief/brief.ts";
import { savedConfig } from "../scripts/stored.ts";
import { storedAgent } from "./account.ts";

/** Returns what is missing, as messages for the user. */
export function missingFor(db: Db, brief: FrontdeskBrief | null = savedBrief(db)): string[] {
  const agent = storedAgent(db);
  const account = agent ? agent.problem : "Your ElevenLabs account, which speaks for Ilvy";
  return [
    ...(account ? [account] : []),
    ...(brief ? gapsIn(db, brief) : ["What Ilvy knows of your business: save it once"]),
  ];
}

/** Call this before a change that would have no effect until the agent is ready. */
export function assertReady(db: Db): void {
  const [first] = missingFor(db);
  if (first) throw refuse("CONFLICT", notReady(first));
}

export const notReady = (obstacle: string) =>
  `Ilvy isn't ready. First, in Settings → Frontdesk: ${obstacle.replace(/\.$/, "")}.`;

export const isOn = (db: Db): boolean =>
  savedConfig(db)?.enabled !== false && missingFor(db).length === 0;

export const isAnswering = (db: Db): boolean =>
  isOn(db) && numbersOf(db).some((number) => number.voice_enabled && number.ilvy_answers_inbound);

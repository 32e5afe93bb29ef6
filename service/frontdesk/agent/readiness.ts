/** Whether the agent can speak for the business. */
import type { FrontdeskBrief } from "../../../domain/api/frontdesk.ts";
import { refuse } from "../../ground/refusal.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { numbersOf } from "../../phone/numbers.ts";
import { gapsIn, savedBrief } from "../brief/brief.ts";
import { savedConfig } from "../scripts/stored.ts";
import { storedAgent } from "./account.ts";

/** What is missing, in words for the user. */
export function missingFor(db: Db, brief: FrontdeskBrief | null = savedBrief(db)): string[] {
  const agent = storedAgent(db);
  const account = agent ? agent.problem : "Your ElevenLabs account, which speaks for Ilvy";
  return [
    ...(account ? [account] : []),
    ...(brief ? gapsIn(db, brief) : ["What Ilvy knows of your business: save it once"]),
  ];
}

/** For what would otherwise seem to be done. */
export function assertReady(db: Db): void {
  const [first] = missingFor(db);
  if (first) throw refuse("CONFLICT", notReady(first));
}

export const notReady = (obstacle: string) =>
  `Ilvy isn't ready. First, in Settings → Frontdesk: ${obstacle.replace(/\.$/, "")}.`;

export const isOn = (db: Db): boolean =>
  savedConfig(db)?.enabled !== false && missingFor(db).length === 0;

/** Whether there is a number whose calls she takes. */
export const isAnswering = (db: Db): boolean =>
  isOn(db) && numbersOf(db).some((one) => one.voice_enabled && one.ilvy_answers_inbound);

/** Whether the agent can speak for the business. */
import type { FrontdeskBrief } from "../../../domain/api/frontdesk.ts";
import type { Db } from "../../store/sqlite.ts";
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

export const isOn = (db: Db): boolean =>
  savedConfig(db)?.enabled !== false && missingFor(db).length === 0;

/** Uploads the function to Twilio, with its files: sounds, known people, and rules that are too long for variables. */

import { readFile } from "../../core/files/store.ts";
import type { Twilio } from "../../core/providers/twilio.ts";
import {
  deploy,
  type HostedFile,
  removeFile,
  upload,
} from "../../core/providers/twilio-hosting.ts";
import type { Account } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { knownPeople, peopleFileStart, urgentDetails } from "../../frontdesk/people.ts";
import { holdMusic, soundType } from "../sounds/formats.ts";
import { type Hosted, hashOf, hostedFor } from "./hosted.ts";
import { type Rules, soundPath } from "./rules.ts";
import { functionSource } from "./source.ts";

const HOLD_MUSIC = "hold";
const PEOPLE = "/people.json";

/** Deploys the files if one has changed. */
export async function updateFiles(
  account: Account,
  twilio: Twilio,
  rules: Rules,
  isThorough: boolean,
): Promise<void> {
  const hosted = hostedFor(account) as Hosted;
  const { service_sid: service, environment_sid: place } = hosted;
  const before: Record<string, string> = JSON.parse(hosted.sounds);
  const people = peopleFile(account, Object.keys(before), isThorough);
  const wanted: Record<string, () => HostedFile | Promise<HostedFile>> = {
    [HOLD_MUSIC]: () => soundFile("/hold.wav", holdMusic()),
    ...(people && {
      [people]: () => privateFile(PEOPLE, JSON.stringify(knownPeople(account, account.now()))),
    }),
    ...(rules.file !== "{}" && {
      [`rules-${hashOf(rules.file)}`]: () => privateFile("/rules.json", rules.file),
    }),
  };
  for (const file of soundFiles(account)) {
    wanted[file] = async () => soundFile(soundPath(file), await readFile(account, file));
  }
  const source = functionSource();
  const code = hashOf(source);
  const names = Object.keys(wanted);
  const isSame = hosted.code === code && names.length === Object.keys(before).length;
  if (isSame && names.every((name) => before[name])) return;

  const sounds: Record<string, string> = {};
  for (const [name, file] of Object.entries(wanted)) {
    sounds[name] = before[name] ?? (await upload(twilio, service, await file()));
  }
  const function_version =
    (hosted.code === code && hosted.function_version) ||
    (await upload(twilio, service, {
      kind: "Functions",
      path: "/calls",
      visibility: "protected",
      type: "application/javascript",
      content: source,
    }));
  await deploy(twilio, service, place, {
    AssetVersions: Object.values(sounds),
    FunctionVersions: [function_version],
  });
  account.write((tx) =>
    tx.run(
      "UPDATE twilio_functions SET code = ?, function_version = ?, sounds = ?, updated_at = ?",
      code,
      function_version,
      JSON.stringify(sounds),
      tx.now,
    ),
  );
  if (people) return;
  // The file is no longer used. Twilio deletes unused files after a week.
  await removeFile(twilio, service, "Assets", PEOPLE).catch((error) =>
    console.debug("[phone] The list of people is still at Twilio:", error.message),
  );
}

/**
 * Returns the name of the file with known people. Each new version deploys the function again, so changes are collected
 * for 15 minutes.
 */
function peopleFile(account: Account, uploaded: string[], isThorough: boolean): string | undefined {
  const today = peopleFileStart(account);
  const current = today && uploaded.find((name) => name.startsWith(today));
  return current && !isThorough ? current : today && today + hashOf(urgentDetails(account));
}

function soundFiles(db: Db): string[] {
  const files = db.all<{ file: string }>(
    `SELECT greeting_file AS file FROM twilio_numbers WHERE greeting_file IS NOT NULL AND deleted_at IS NULL
     UNION SELECT audio_file FROM voicemail_drops WHERE audio_file IS NOT NULL AND deleted_at IS NULL`,
  );
  return files.map(({ file }) => file);
}

const soundFile = (path: string, content: Uint8Array): HostedFile => ({
  kind: "Assets",
  path,
  visibility: "public",
  type: soundType(content),
  content,
});

const privateFile = (path: string, content: string): HostedFile => ({
  kind: "Assets",
  path,
  visibility: "private",
  type: "application/json",
  content,
});

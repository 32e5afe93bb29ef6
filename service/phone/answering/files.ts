/** The function itself, and what lies beside it: sounds that it plays, who is who, and rules that are too long for variables. */
import { knownPeople, peopleOfToday, whatIsPressing } from "../../frontdesk/people.ts";
import { readFile } from "../../ground/files/store.ts";
import type { Twilio } from "../../ground/providers/twilio.ts";
import {
  deploy,
  type HostedFile,
  removeFile,
  upload,
} from "../../ground/providers/twilio-hosting.ts";
import type { Account } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { holdMusic, soundType } from "../sounds/formats.ts";
import { type Hosted, hostedFor, inShort } from "./hosted.ts";
import { type Rules, soundPath } from "./rules.ts";
import { functionSource } from "./source.ts";

const HOLD_MUSIC = "hold";
const PEOPLE = "/people.json";

/** Deploys them where one has changed. */
export async function renewFiles(
  account: Account,
  twilio: Twilio,
  rules: Rules,
  isLookedFor: boolean,
): Promise<void> {
  const hosted = hostedFor(account) as Hosted;
  const { service_sid: service, environment_sid: place } = hosted;
  const before: Record<string, string> = JSON.parse(hosted.sounds);
  const people = peopleFile(account, Object.keys(before), isLookedFor);
  const wanted: Record<string, () => HostedFile | Promise<HostedFile>> = {
    [HOLD_MUSIC]: () => soundFile("/hold.wav", holdMusic()),
    ...(people && {
      [people]: () => privateFile(PEOPLE, JSON.stringify(knownPeople(account, account.now()))),
    }),
    ...(rules.file !== "{}" && {
      [`rules-${inShort(rules.file)}`]: () => privateFile("/rules.json", rules.file),
    }),
  };
  for (const file of soundFiles(account)) {
    wanted[file] = async () => soundFile(soundPath(file), await readFile(account, file));
  }
  const source = functionSource();
  const code = inShort(source);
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
  // Nothing reads it any more. Twilio deletes by itself what has been unused for a week.
  await removeFile(twilio, service, "Assets", PEOPLE).catch((error) =>
    console.debug("[phone] The list of people is still at Twilio:", error.message),
  );
}

/** Each change of what she knows deploys the function anew, so those of a quarter of an hour go together. */
function peopleFile(account: Account, there: string[], isLookedFor: boolean): string | undefined {
  const today = peopleOfToday(account);
  const known = today && there.find((name) => name.startsWith(today));
  return known && !isLookedFor ? known : today && today + inShort(whatIsPressing(account));
}

/** Greetings, and what is left on voicemails. */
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

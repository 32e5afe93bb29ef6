/**
 * Uploads pictures for texts, because Twilio has to download them from a public address. If the service has none, the
 * pictures go to the user's Twilio account for a day or two. Each day has its own service there, and older ones are
 * deleted.
 */
import { DAY_MS } from "../../../domain/durations.ts";
import type { Twilio } from "./twilio.ts";
import {
  addService,
  deploy,
  deployedAssets,
  environmentOf,
  hostingServices,
  oneUploadAtATime,
  removeService,
  upload,
} from "./twilio-hosting.ts";

export interface Picture {
  /** Must be impossible to guess. */
  name: string;
  type: string;
  content: Uint8Array;
}

const PREFIX = "halvery-pictures-";

export function hostPicture(
  twilio: Twilio,
  { name, type, content }: Picture,
  now: Date,
): Promise<string> {
  return oneUploadAtATime(twilio, async () => {
    const service = await serviceOfTheDay(twilio, now);
    const place = await environmentOf(twilio, service, "texts");
    const path = `/${name}`;
    const file = { kind: "Assets", path, visibility: "public", type, content } as const;
    const version = await upload(twilio, service, file);
    const AssetVersions = [...(await deployedAssets(twilio, service, place)), version];
    await deploy(twilio, service, place.sid, { AssetVersions });
    return `https://${place.domain_name}${path}`;
  });
}

async function serviceOfTheDay(twilio: Twilio, now: Date): Promise<string> {
  const name = PREFIX + now.toISOString().slice(0, 10);
  const known = await hostingServices(twilio);
  const ours = known.filter(({ unique_name }) => unique_name.startsWith(PREFIX));
  const today = ours.find(({ unique_name }) => unique_name === name);
  if (today) return today.sid;
  for (const { sid, date_created } of ours) {
    if (now.getTime() - Date.parse(date_created) < 2 * DAY_MS) continue;
    await removeService(twilio, sid).catch((error) => {
      console.warn("[twilio] Old pictures are still there:", error.message);
    });
  }
  return addService(twilio, name, "Pictures in texts");
}

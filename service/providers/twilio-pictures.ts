/**
 * Pictures that Twilio is to send have to lie where anyone can fetch them. Where the service can't be reached from
 * outside, they go to the user's Twilio account for a day or two: each day has a service of assets there, and the older
 * ones are deleted.
 */
import { setTimeout as pause } from "node:timers/promises";
import { z } from "zod";
import { refuse } from "../refusal.ts";
import type { Twilio } from "./twilio.ts";

export interface Picture {
  /** Nobody can guess it. */
  name: string;
  type: string;
  content: Uint8Array;
}

const HOST = "serverless";
const PREFIX = "halvery-pictures-";
const DAY = 86_400_000;
const MOST_LOOKS = 60;

const sid = z.object({ sid: z.string() });
const services = z.object({
  services: z.array(sid.extend({ unique_name: z.string(), date_created: z.string() })),
});
const environment = sid.extend({ domain_name: z.string(), build_sid: z.string().nullish() });
const environments = z.object({ environments: z.array(environment) });
const build = sid.extend({
  status: z.string(),
  asset_versions: z.array(sid).nullish(),
});

/** Of each Twilio account one at a time: every build holds all pictures of the day. */
const underWay = new Map<string, Promise<unknown>>();

/** Answers the picture's address. */
export function hostPicture(twilio: Twilio, picture: Picture, now: Date): Promise<string> {
  const { accountSid } = twilio.login;
  const before = underWay.get(accountSid) ?? Promise.resolve();
  const hosted = before.catch(() => {}).then(() => upload(twilio, picture, now));
  underWay.set(accountSid, hosted);
  const forget = () => {
    if (underWay.get(accountSid) === hosted) underWay.delete(accountSid);
  };
  hosted.then(forget, forget);
  return hosted;
}

async function upload(twilio: Twilio, picture: Picture, now: Date): Promise<string> {
  const service = `/v1/Services/${await serviceOfTheDay(twilio, now)}`;
  const known = await twilio.call(HOST, `${service}/Environments`, environments);
  const place =
    known.environments[0] ??
    (await twilio.call(HOST, `${service}/Environments`, environment, { UniqueName: "texts" }));

  const asset = await twilio.call(HOST, `${service}/Assets`, sid, { FriendlyName: picture.name });
  const content = new FormData();
  content.set("Path", `/${picture.name}`);
  content.set("Visibility", "public");
  const { type } = picture;
  content.set("Content", new Blob([new Uint8Array(picture.content)], { type }), picture.name);
  const versions = `${service}/Assets/${asset.sid}/Versions`;
  const version = await twilio.call("serverless-upload", versions, sid, content);

  const present = place.build_sid
    ? await twilio.call(HOST, `${service}/Builds/${place.build_sid}`, build)
    : null;
  const AssetVersions = [...(present?.asset_versions ?? []), version].map((one) => one.sid);
  let next = await twilio.call(HOST, `${service}/Builds`, build, { AssetVersions });
  for (let looks = 0; next.status === "building" && looks < MOST_LOOKS; looks++) {
    await pause(1_000);
    next = await twilio.call(HOST, `${service}/Builds/${next.sid}`, build);
  }
  if (next.status !== "completed") {
    throw refuse("TWILIO_REFUSED", "Twilio could not take the picture. Send the text without it.");
  }
  const deployments = `${service}/Environments/${place.sid}/Deployments`;
  await twilio.call(HOST, deployments, sid, { BuildSid: next.sid });
  return `https://${place.domain_name}/${picture.name}`;
}

async function serviceOfTheDay(twilio: Twilio, now: Date): Promise<string> {
  const UniqueName = PREFIX + now.toISOString().slice(0, 10);
  const known = await twilio.call(HOST, "/v1/Services?PageSize=100", services);
  const ours = known.services.filter(({ unique_name }) => unique_name.startsWith(PREFIX));
  const today = ours.find(({ unique_name }) => unique_name === UniqueName);
  if (today) return today.sid;
  for (const { sid, date_created } of ours) {
    if (now.getTime() - Date.parse(date_created) < 2 * DAY) continue;
    await twilio.remove(HOST, `/v1/Services/${sid}`).catch((error) => {
      console.warn("[twilio] Old pictures are still there:", error.message);
    });
  }
  const fields = { UniqueName, FriendlyName: "Pictures in texts", IncludeCredentials: "false" };
  return (await twilio.call(HOST, "/v1/Services", sid, fields)).sid;
}

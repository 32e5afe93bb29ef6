/** What a Twilio account runs and keeps for everybody to fetch: functions and files, in services with an address each. */
import { setTimeout as pause } from "node:timers/promises";
import { z } from "zod";
import { refuse } from "../refusal.ts";
import type { Twilio } from "./twilio.ts";

const HOST = "serverless";
const MOST_LOOKS = 60;

const sid = z.object({ sid: z.string() });
const service = sid.extend({ unique_name: z.string(), date_created: z.string() });
const services = z.object({ services: z.array(service) });
const environment = sid.extend({ domain_name: z.string(), build_sid: z.string().nullish() });
const environments = z.object({ environments: z.array(environment) });
const build = sid.extend({
  status: z.string(),
  asset_versions: z.array(sid).nullish(),
});
const named = z.array(sid.extend({ friendly_name: z.string() })).default([]);
const files = z.object({ assets: named, functions: named });
const variables = z.object({ variables: z.array(sid.extend({ key: z.string() })) });

export type HostingService = z.output<typeof service>;
export type Place = z.output<typeof environment>;

export interface HostedFile {
  kind: "Assets" | "Functions";
  /** Begins with a slash. */
  path: string;
  /** Twilio alone may ask for what is protected, and only the functions beside it read what is private. */
  visibility: "public" | "protected" | "private";
  type: string;
  content: Uint8Array | string;
}

export interface Versions {
  AssetVersions?: string[];
  FunctionVersions?: string[];
}

/** Of each Twilio account one at a time: every build holds all that its service has. */
const underWay = new Map<string, Promise<unknown>>();

export function inTurn<T>({ login }: Twilio, work: () => Promise<T>): Promise<T> {
  const before = underWay.get(login.accountSid) ?? Promise.resolve();
  const done = before.catch(() => {}).then(work);
  underWay.set(login.accountSid, done);
  const forget = () => {
    if (underWay.get(login.accountSid) === done) underWay.delete(login.accountSid);
  };
  done.then(forget, forget);
  return done;
}

export async function hostingServices(twilio: Twilio): Promise<HostingService[]> {
  return (await twilio.call(HOST, "/v1/Services?PageSize=100", services)).services;
}

export async function addService(twilio: Twilio, name: string, title: string): Promise<string> {
  const fields = { UniqueName: name, FriendlyName: title, IncludeCredentials: "false" };
  return (await twilio.call(HOST, "/v1/Services", sid, fields)).sid;
}

export const removeService = (twilio: Twilio, service: string) =>
  twilio.remove(HOST, `/v1/Services/${service}`);

/** A service has one place where it runs. */
export async function placeOf(twilio: Twilio, service: string, name: string): Promise<Place> {
  const path = `/v1/Services/${service}/Environments`;
  const [known] = (await twilio.call(HOST, path, environments)).environments;
  return known ?? (await twilio.call(HOST, path, environment, { UniqueName: name }));
}

/** Answers the version, which is there once it is deployed. */
export async function upload(twilio: Twilio, service: string, wanted: HostedFile): Promise<string> {
  const { kind, path, visibility, type, content } = wanted;
  const parent = `/v1/Services/${service}/${kind}`;
  // One that has changed is a version of the same file: a service holds only so many.
  const file =
    (await fileNamed(twilio, service, kind, path)) ??
    (await twilio.call(HOST, parent, sid, { FriendlyName: path.slice(1) }));
  const form = new FormData();
  form.set("Path", path);
  form.set("Visibility", visibility);
  const part = typeof content === "string" ? content : new Uint8Array(content);
  form.set("Content", new Blob([part], { type }), path.slice(path.lastIndexOf("/") + 1));
  const versions = `${parent}/${file.sid}/Versions`;
  return (await twilio.call("serverless-upload", versions, sid, form)).sid;
}

/** With all that it ever held, also what no longer runs. */
export async function removeFile(
  twilio: Twilio,
  service: string,
  kind: HostedFile["kind"],
  path: string,
): Promise<void> {
  const file = await fileNamed(twilio, service, kind, path);
  if (file) await twilio.remove(HOST, `/v1/Services/${service}/${kind}/${file.sid}`);
}

async function fileNamed(twilio: Twilio, service: string, kind: string, path: string) {
  const address = `/v1/Services/${service}/${kind}?PageSize=100`;
  const { assets, functions } = await twilio.call(HOST, address, files);
  return [...assets, ...functions].find(({ friendly_name }) => friendly_name === path.slice(1));
}

/** The files of what runs there now. */
export async function deployedAssets(
  twilio: Twilio,
  service: string,
  place: Place,
): Promise<string[]> {
  if (!place.build_sid) return [];
  const path = `/v1/Services/${service}/Builds/${place.build_sid}`;
  const { asset_versions } = await twilio.call(HOST, path, build);
  return (asset_versions ?? []).map((version) => version.sid);
}

/** Puts these versions in the place of all that ran there. */
export async function deploy(
  twilio: Twilio,
  service: string,
  place: string,
  versions: Versions,
): Promise<void> {
  const builds = `/v1/Services/${service}/Builds`;
  const Runtime = versions.FunctionVersions && "node22";
  let next = await twilio.call(HOST, builds, build, { ...versions, Runtime });
  for (let looks = 0; next.status === "building" && looks < MOST_LOOKS; looks++) {
    await pause(1_000);
    next = await twilio.call(HOST, `${builds}/${next.sid}`, build);
  }
  if (next.status !== "completed") {
    throw refuse("TWILIO_REFUSED", "Twilio could not take what was uploaded. Try again later.");
  }
  const deployments = `/v1/Services/${service}/Environments/${place}/Deployments`;
  await twilio.call(HOST, deployments, sid, { BuildSid: next.sid });
}

/** Of the variables that are set there. */
export async function variableNames(
  twilio: Twilio,
  { service, place }: { service: string; place: string },
): Promise<string[]> {
  const path = `/v1/Services/${service}/Environments/${place}/Variables?PageSize=100`;
  return (await twilio.call(HOST, path, variables)).variables.map(({ key }) => key);
}

/** Sets a variable of the functions there, which holds from their next call on. Without a value it goes. */
export async function setVariable(
  twilio: Twilio,
  { service, place }: { service: string; place: string },
  key: string,
  value?: string,
): Promise<void> {
  const path = `/v1/Services/${service}/Environments/${place}/Variables`;
  const known = await twilio.call(HOST, `${path}?PageSize=100`, variables);
  const there = known.variables.find((variable) => variable.key === key);
  if (value !== undefined) {
    await twilio.call(HOST, there ? `${path}/${there.sid}` : path, sid, { Key: key, Value: value });
  } else if (there) await twilio.remove(HOST, `${path}/${there.sid}`);
}

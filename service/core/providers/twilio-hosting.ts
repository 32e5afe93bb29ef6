/** Uploads functions and files to the user's Twilio account, where Twilio runs and serves them. */
import { setTimeout as pause } from "node:timers/promises";
import { z } from "zod";
import { refuse } from "../refusal.ts";
import type { Twilio } from "./twilio.ts";

const HOST = "serverless";
const MAX_POLLS = 60;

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
export type HostingEnvironment = z.output<typeof environment>;

export interface HostedFile {
  kind: "Assets" | "Functions";
  path: string;
  /** Protected files are only for requests from Twilio, and private ones only for the functions beside them. */
  visibility: "public" | "protected" | "private";
  type: string;
  content: Uint8Array | string;
}

export interface Versions {
  AssetVersions?: string[];
  FunctionVersions?: string[];
}

/** Runs one upload at a time per Twilio account, because each build contains all files of its service. */
const running = new Map<string, Promise<unknown>>();

export function oneUploadAtATime<T>({ login }: Twilio, work: () => Promise<T>): Promise<T> {
  const before = running.get(login.accountSid) ?? Promise.resolve();
  const done = before.catch(() => {}).then(work);
  running.set(login.accountSid, done);
  const forget = () => {
    if (running.get(login.accountSid) === done) running.delete(login.accountSid);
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

/** Returns the environment in which a service runs. Each service has one. */
export async function environmentOf(
  twilio: Twilio,
  service: string,
  name: string,
): Promise<HostingEnvironment> {
  const path = `/v1/Services/${service}/Environments`;
  const [known] = (await twilio.call(HOST, path, environments)).environments;
  return known ?? (await twilio.call(HOST, path, environment, { UniqueName: name }));
}

/** Uploads a file and returns its version. It isn't available before `deploy`. */
export async function upload(twilio: Twilio, service: string, wanted: HostedFile): Promise<string> {
  const { kind, path, visibility, type, content } = wanted;
  const parent = `/v1/Services/${service}/${kind}`;
  // A changed file becomes a new version of the same file, because the number of files is limited.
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

export async function deployedAssets(
  twilio: Twilio,
  service: string,
  place: HostingEnvironment,
): Promise<string[]> {
  if (!place.build_sid) return [];
  const path = `/v1/Services/${service}/Builds/${place.build_sid}`;
  const { asset_versions } = await twilio.call(HOST, path, build);
  return (asset_versions ?? []).map((version) => version.sid);
}

/** Deploys these versions. They replace everything that was deployed before. */
export async function deploy(
  twilio: Twilio,
  service: string,
  place: string,
  versions: Versions,
): Promise<void> {
  const builds = `/v1/Services/${service}/Builds`;
  const Runtime = versions.FunctionVersions && "node22";
  let next = await twilio.call(HOST, builds, build, { ...versions, Runtime });
  for (let looks = 0; next.status === "building" && looks < MAX_POLLS; looks++) {
    await pause(1_000);
    next = await twilio.call(HOST, `${builds}/${next.sid}`, build);
  }
  if (next.status !== "completed") {
    throw refuse("TWILIO_REFUSED", "Twilio could not take what was uploaded. Try again later.");
  }
  const deployments = `/v1/Services/${service}/Environments/${place}/Deployments`;
  await twilio.call(HOST, deployments, sid, { BuildSid: next.sid });
}

export async function variableNames(
  twilio: Twilio,
  { service, place }: { service: string; place: string },
): Promise<string[]> {
  const path = `/v1/Services/${service}/Environments/${place}/Variables?PageSize=100`;
  return (await twilio.call(HOST, path, variables)).variables.map(({ key }) => key);
}

/** Sets a variable of the functions, or deletes it if there is no value. It applies from the next call on. */
export async function setVariable(
  twilio: Twilio,
  { service, place }: { service: string; place: string },
  key: string,
  value?: string,
): Promise<void> {
  const path = `/v1/Services/${service}/Environments/${place}/Variables`;
  const known = await twilio.call(HOST, `${path}?PageSize=100`, variables);
  const existing = known.variables.find((variable) => variable.key === key);
  if (value !== undefined) {
    await twilio.call(HOST, existing ? `${path}/${existing.sid}` : path, sid, {
      Key: key,
      Value: value,
    });
  } else if (existing) await twilio.remove(HOST, `${path}/${existing.sid}`);
}

/** Checks whether the product site offers a newer version. */
import { type VersionCheckResult, version } from "../../bridge/contract/desktop.ts";
import program from "../../package.json" with { type: "json" };
import { type Endpoint, serve } from "../ipc/endpoint.ts";

const VERSION_FILE = "/version.json";
const TIMEOUT_MS = 5_000;

export function registerVersionHandlers(endpoint: Endpoint): void {
  const check = () => checkVersion(process.env.HALVERY_SITE, program.version);
  serve(endpoint, version, { check }, { logFailures: false });
}

/** `site` is the https address of the product site. Never throws: errors count as no update. */
export async function checkVersion(
  site: string | undefined,
  currentVersion: string,
): Promise<VersionCheckResult> {
  const unchanged: VersionCheckResult = {
    hasUpdate: false,
    currentVersion,
    latestVersion: currentVersion,
    downloadUrl: "",
    releaseNotes: "",
  };
  if (!site) {
    console.debug("[version] Nothing was asked: no address of the product site is set.");
    return unchanged;
  }
  try {
    const reply = await fetch(new URL(VERSION_FILE, site), {
      cache: "no-store",
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    const file = (await reply.json()) as Record<string, unknown> | null;
    const { latest, downloadUrl, releaseNotes } = file ?? {};
    if (!reply.ok || typeof latest !== "string" || typeof downloadUrl !== "string") {
      return unchanged;
    }
    return {
      hasUpdate: compareVersions(latest, currentVersion) > 0,
      currentVersion,
      latestVersion: latest,
      downloadUrl: safeDownloadUrl(downloadUrl, site),
      releaseNotes: typeof releaseNotes === "string" ? releaseNotes : "",
    };
  } catch {
    return unchanged;
  }
}

/** Returns 1 if the first is newer. Parts that aren't numbers count as 0. */
export function compareVersions(a: string, b: string): -1 | 0 | 1 {
  const [left, right] = [a, b].map((text) =>
    text.split(".").map((part) => (/^\d+$/.test(part) ? Number(part) : 0)),
  ) as [number[], number[]];
  for (let i = 0; i < Math.max(left.length, right.length); i++) {
    const difference = (left[i] ?? 0) - (right[i] ?? 0);
    if (difference !== 0) return difference > 0 ? 1 : -1;
  }
  return 0;
}

/** Addresses outside the product's own domain become its home page. */
export function safeDownloadUrl(url: string, site: string): string {
  const home = new URL("/", site);
  const target = URL.parse(url);
  if (target?.protocol !== "https:") return home.href;
  const isOurs = target.hostname === home.hostname || target.hostname.endsWith(`.${home.hostname}`);
  return isOurs && !target.username && !target.password && !target.port ? target.href : home.href;
}

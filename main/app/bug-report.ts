/** Sends the reports of the Help & feedback form to the makers of the program. */
import { arch, platform, release } from "node:os";
import { type BugReportRequest, bug, type SystemInfo } from "../../bridge/contract/desktop.ts";
import program from "../../package.json" with { type: "json" };
import type { Shell } from "../../shell/shell.ts";
import { describeFetchError } from "../account/request.ts";
import { serviceAddress } from "../account/service-process.ts";
import { loadSessionToken } from "../account/session.ts";
import { type Endpoint, serve } from "../ipc/endpoint.ts";
import { dbFileSize } from "../store/db.ts";

type Outcome = { ok: true } | { ok: false; message: string };

const BUG_SCREENSHOT_MAX_BYTES = 5 * 1024 * 1024;

export function registerBugReportHandlers(endpoint: Endpoint, shell: Shell): void {
  serve(
    endpoint,
    bug,
    {
      systemInfo: () => bugSystemInfo(shell),
      contact: () => ({
        takesReports: Boolean(process.env.HALVERY_BUG_REPORT_ENDPOINT),
        email: process.env.HALVERY_SUPPORT_EMAIL || null,
        site: process.env.HALVERY_SITE || null,
      }),
      async report(request) {
        try {
          return await sendBugReport(request, bugSystemInfo(shell));
        } catch (error) {
          console.error("[IPC] bug:report:", error);
          return failed((error as Error | null)?.message || "Unknown error.");
        }
      },
    },
    { logFailures: false },
  );
}

function bugSystemInfo(shell: Shell): SystemInfo {
  return {
    app_version: program.version,
    browser_version: shell.browserVersion,
    platform: platform(),
    os_version: release() || "unknown",
    arch: arch(),
    db_size_bytes: dbFileSize(),
  };
}

export async function sendBugReport(
  request: BugReportRequest,
  system_info: SystemInfo,
): Promise<Outcome> {
  const description = String(request.description ?? "").trim();
  if (!description) return failed("Please describe what happened before sending.");
  const screenshot = request.screenshot_base64 || null;
  if (Math.floor(((screenshot?.length ?? 0) * 3) / 4) > BUG_SCREENSHOT_MAX_BYTES) {
    return failed("Screenshot is too large (max 5 MB).");
  }
  const endpoint = process.env.HALVERY_BUG_REPORT_ENDPOINT;
  if (!endpoint) return failed("Reports can't be sent: no address for them is set.");

  const body = {
    kind: ["idea", "question"].includes(request.kind) ? request.kind : "bug",
    page: typeof request.page === "string" ? request.page.slice(0, 200) : null,
    description,
    email: request.email?.trim() || null,
    screenshot_base64: screenshot,
    source: "desktop",
    system_info,
  };
  const token = await sessionFor(endpoint);
  try {
    const reply = await fetch(endpoint, {
      method: "POST",
      headers: {
        "content-type": "application/json",
        ...(token ? { authorization: `Bearer ${token}` } : {}),
      },
      body: JSON.stringify(body),
    });
    if (reply.ok) return { ok: true };
    const content = (await reply.json().catch(() => null)) as { message?: unknown } | null;
    if (typeof content?.message === "string" && content.message) return failed(content.message);
    return failed(`Server returned ${reply.status} — please try again.`);
  } catch (error) {
    return failed(`Network error: ${describeFetchError(error)}`);
  }
}

/** Only the account service may get the session token. */
async function sessionFor(endpoint: string): Promise<string | null> {
  const service = await serviceAddress().catch(() => "");
  const isService = URL.parse(service)?.origin === URL.parse(endpoint)?.origin;
  return isService ? loadSessionToken() : null;
}

function failed(message: string): Outcome {
  return { ok: false, message };
}

/**
 * Sends usage reports, but only if the build has a project key. The user can opt out on this computer. Errors here
 * never reach the caller.
 */
import type { PostHog } from "posthog-js";
import { scrubAnalyticsEvent } from "./scrub.ts";

const OPT_OUT = "hv_analytics_opt_out";
const PROJECT_KEY: string | undefined = import.meta.env.VITE_ANALYTICS_KEY;

let client: Promise<PostHog> | null = null;

export function initAnalytics(): void {
  if (PROJECT_KEY) client ??= start(PROJECT_KEY);
}

export const identifyUser = (id: string) => withClient((client) => client.identify(id));

export const track = (event: string, properties: object = {}) =>
  withClient((client) => client.capture(event, { surface: "desktop", ...properties }));

export function optOut(): void {
  localStorage.setItem(OPT_OUT, "1");
  withClient((client) => client.opt_out_capturing());
}

export function optIn(): void {
  localStorage.removeItem(OPT_OUT);
  withClient((client) => client.opt_in_capturing());
}

export const isOptedOut = (): boolean => localStorage.getItem(OPT_OUT) === "1";

function withClient(message: (client: PostHog) => void): void {
  client?.then(message).catch(() => {});
}

async function start(key: string): Promise<PostHog> {
  const { posthog } = await import("posthog-js");
  posthog.init(key, {
    api_host: "https://us.i.posthog.com",
    ui_host: "https://us.posthog.com",
    capture_pageview: false,
    capture_pageleave: true,
    person_profiles: "identified_only",
    cross_subdomain_cookie: true,
    persistence: "localStorage+cookie",
    opt_out_capturing_by_default: isOptedOut(),
    mask_all_text: true,
    mask_all_element_attributes: true,
    mask_personal_data_properties: true,
    disable_session_recording: true,
    // The page must not run code from elsewhere.
    disable_external_dependency_loading: true,
    before_send: (event) => event && scrubAnalyticsEvent(event, location.href),
  });
  return posthog;
}

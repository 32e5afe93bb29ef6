/** What the user has set: on this computer, and for the account the sidebar, the look and the notices. */
import type { Appearance, LayoutReply, NavLayout } from "../../domain/api/settings.ts";
import { group, passed, request } from "../operation.ts";

/** Keys that hold or look like secrets are refused and left out. */
export const settings = group("settings", {
  get: request<(key: string) => string | null>(),
  set: request<(key: string, value: string | null) => void>(),
  getAll: request<() => Record<string, string | null>>(),
  /** The kinds of notification that the account has switched off. */
  notifyKindsGet: request<() => string[]>({ channel: "notifyKinds:get" }),
  notifyKindsSet: request<(off: string[]) => string[]>({ channel: "notifyKinds:set" }),
});

/** A layout that could not be read counts as none, and says so: saving over it would lose the stored one. */
export interface StoredLayout<Layout> extends LayoutReply<Layout> {
  unreadable?: true;
}

export const nav = group("nav", {
  layoutGet: request<() => StoredLayout<NavLayout>>(),
  layoutSave: passed<(layout: NavLayout) => unknown>("PUT /nav-layout {layout}"),
  layoutReset: passed<() => unknown>("DELETE /nav-layout"),
});

export const appearance = group("appearance", {
  get: passed<() => { appearance: Appearance }>("GET /appearance"),
  save: request<(appearance: Partial<Appearance>) => { appearance: Appearance }>(),
});

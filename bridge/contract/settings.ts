/** Settings of this computer and of the account. */
import type { Appearance, LayoutReply, NavLayout } from "../../domain/api/settings.ts";
import { forward, group, request } from "../operation.ts";

/** Keys of secrets are refused. */
export const settings = group("settings", {
  get: request<(key: string) => string | null>(),
  set: request<(key: string, value: string | null) => void>(),
  getAll: request<() => Record<string, string | null>>(),
  /** The kinds of notification that the account has switched off. */
  notifyKindsGet: request<() => string[]>({ channel: "notifyKinds:get" }),
  notifyKindsSet: request<(off: string[]) => string[]>({ channel: "notifyKinds:set" }),
});

/** The layout couldn't be read. Don't save then, because that would replace the stored one. */
export interface StoredLayout<Layout> extends LayoutReply<Layout> {
  unreadable?: true;
}

export const nav = group("nav", {
  layoutGet: request<() => StoredLayout<NavLayout>>(),
  layoutSave: forward<(layout: NavLayout) => unknown>("PUT /nav-layout {layout}"),
  layoutReset: forward<() => unknown>("DELETE /nav-layout"),
});

export const appearance = group("appearance", {
  get: forward<() => { appearance: Appearance }>("GET /appearance"),
  save: request<(appearance: Partial<Appearance>) => { appearance: Appearance }>(),
});

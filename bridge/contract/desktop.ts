/** This computer: its settings, notices, bug reports, versions and the replica state. */
import { group, later } from "../operation.ts";

export const settings = group("settings", {
  get: later(),
  set: later(),
  getAll: later(),
  notifyKindsGet: later({ channel: "notifyKinds:get" }),
  notifyKindsSet: later({ channel: "notifyKinds:set" }),
});

export const notify = group("notify", {
  incomingCall: later(),
});

export const bug = group("bug", {
  systemInfo: later(),
  report: later(),
});

export const version = group("version", {
  check: later(),
});

export const replicaSync = group("turso", {
  status: later({ channel: "turso:syncStatus" }),
  syncNow: later(),
});

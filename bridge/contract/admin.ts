/** The staff console. */
import { group, later } from "../operation.ts";

export const admin = group("admin", {
  listUsers: later(),
  health: later(),
  overview: later(),
  activity: later(),
  resendVerify: later(),
  emailUser: later(),
  ageUserData: later(),
  demoFixup: later(),
  grantCredits: later(),
  suspendComms: later(),
  deleteAccount: later(),
  runMigrations: later(),
  purgePreview: later(),
  purgeApply: later(),
  errors: later(),
  fleetStatus: later(),
});

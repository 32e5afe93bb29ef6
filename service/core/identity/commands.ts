/** Commands for whoever runs the service. They also work while the service runs. */
import { join } from "node:path";
import { isMissingOrEmpty } from "../data-folder.ts";
import { openSecrets } from "../store/secrets.ts";
import {
  type Directory,
  endTwoFactor,
  type Identity,
  identityByEmail,
  openDirectory,
} from "./directory.ts";

/** Staff can use the console for all accounts. */
export const changeStaff = (dataDir: string, email: string, isStaff: boolean): string =>
  changeUser(dataDir, email, (directory, identity) => {
    if (!identity.email_verified_at) return `${email} is not confirmed yet.`;
    directory.run("UPDATE identities SET is_admin = ? WHERE id = ?", isStaff, identity.id);
    return `${email} is ${isStaff ? "now" : "no longer"} staff.`;
  });

/** Turns two-factor sign-in off for users who have lost both the authenticator and the recovery codes. */
export const dropTwoFactor = (dataDir: string, email: string): string =>
  changeUser(dataDir, email, (directory, { id }) => {
    endTwoFactor(directory, id);
    return `${email} signs in with the password alone.`;
  });

function changeUser(
  dataDir: string,
  email: string,
  change: (directory: Directory, identity: Identity) => string,
): string {
  const path = join(dataDir, "directory.db");
  if (isMissingOrEmpty(path)) return `There is no account service in ${dataDir}.`;
  const directory = openDirectory(path, openSecrets(dataDir).key("sessions"));
  try {
    const identity = identityByEmail(directory, email.trim().toLowerCase());
    return identity ? change(directory, identity) : `Nobody has signed up with ${email}.`;
  } finally {
    directory.close();
  }
}

/** Staff may use the console that looks after all accounts. Only a command on the service's machine makes staff. */
import { join } from "node:path";
import { isAway } from "../data-folder.ts";
import { openSecrets } from "../store/secrets.ts";
import { identityByEmail, openDirectory } from "./directory.ts";

/** Answers what to tell who typed the command. It works beside a running service. */
export function changeStaff(dataDir: string, email: string, isStaff: boolean): string {
  const path = join(dataDir, "directory.db");
  if (isAway(path)) return `There is no account service in ${dataDir}.`;
  const directory = openDirectory(path, openSecrets(dataDir).key("sessions"));
  try {
    const identity = identityByEmail(directory, email.trim().toLowerCase());
    if (!identity) return `Nobody has signed up with ${email}.`;
    if (!identity.email_verified_at) return `${email} is not confirmed yet.`;
    directory.run("UPDATE identities SET is_admin = ? WHERE id = ?", isStaff, identity.id);
    return `${email} is ${isStaff ? "now" : "no longer"} staff.`;
  } finally {
    directory.close();
  }
}

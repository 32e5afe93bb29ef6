// Installs the mail server of the tests (`service/email/mail-server.ts`) on Debian. Without it, the tests that need it
// are skipped.
import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";

const PACKAGES = ["dovecot-imapd", "dovecot-submissiond", "python3-aiosmtpd"];

export function ensureMailServer(): void {
  const isThere = ["dovecot", "aiosmtpd"].every(
    (name) => spawnSync(name, ["--version"]).status === 0,
  );
  if (isThere || !existsSync("/etc/debian_version") || process.getuid?.() !== 0) return;
  console.log("Installing a mail server for the tests…");
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  const quiet = { env, stdio: "ignore" } as const;
  spawnSync("apt-get", ["update", "-q"], quiet);
  spawnSync("apt-get", ["install", "-y", "-q", "--no-install-recommends", ...PACKAGES], quiet);
}

/** Sets the time zone of the account to that of this computer, if the account has none. */

interface TimeZoneDeps {
  deviceTz: () => string | null;
  getMe: () => Promise<{ timezone?: string | null }>;
  patchMe: (fields: { timezone: string }) => Promise<unknown>;
}

export async function reconcileTimeZone(
  record: { timezone?: string | null },
  { deviceTz, getMe, patchMe }: TimeZoneDeps,
): Promise<"no-device-zone" | "kept" | "set"> {
  const deviceZone = deviceTz();
  if (!deviceZone) return "no-device-zone";
  const account = "timezone" in record ? record : await getMe();
  if (account.timezone?.trim()) return "kept";
  await patchMe({ timezone: deviceZone });
  return "set";
}

export function deviceTimeZone(): string | null {
  try {
    return Intl.DateTimeFormat().resolvedOptions().timeZone || null;
  } catch {
    return null;
  }
}

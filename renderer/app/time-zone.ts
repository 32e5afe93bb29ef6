/** Gives an account without a time zone the one of this computer. */

interface Helpers {
  deviceTz: () => string | null;
  getMe: () => Promise<{ timezone?: string | null }>;
  patchMe: (fields: { timezone: string }) => Promise<unknown>;
}

export async function reconcileTimeZone(
  record: { timezone?: string | null },
  { deviceTz, getMe, patchMe }: Helpers,
): Promise<"no-device-zone" | "kept" | "set"> {
  const here = deviceTz();
  if (!here) return "no-device-zone";
  const account = "timezone" in record ? record : await getMe();
  if (account.timezone?.trim()) return "kept";
  await patchMe({ timezone: here });
  return "set";
}

export function deviceTimeZone(): string | null {
  try {
    return Intl.DateTimeFormat().resolvedOptions().timeZone || null;
  } catch {
    return null;
  }
}

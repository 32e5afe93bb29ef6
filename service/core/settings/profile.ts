/** Reads and changes the user's profile. The login is stored in `directory.db`, everything else in the account. */
import { z } from "zod";
import type { ProfilePatch, ServiceUser } from "../../../domain/api/identity.ts";
import { type CountryCode, countryOfZone, isCountry } from "../../../domain/countries.ts";
import { isZone } from "../../../domain/zones.ts";
import { text } from "../http/read.ts";
import { identityById } from "../identity/directory.ts";
import { mergeWithStored } from "../records/changes.ts";
import type { Service } from "../service.ts";
import { insert, type Tx, update } from "../store/account.ts";
import { accountCountry, knownCountry } from "./country.ts";
import { isSlugTaken, setSlug, slugText } from "./page-names.ts";
import { freeSlug, slugOf } from "./slugs.ts";

type Login = "id" | "email" | "email_verified" | "slug" | "is_admin" | "mfa_enabled_at";
type Profile = Omit<ServiceUser, Login | "country">;

const name = text(200).trim().nullish();
const flag = z.union([z.boolean(), z.literal([0, 1])]).transform(Number);

export const profilePatch = z.object({
  display_name: name,
  first_name: name,
  last_name: name,
  role: name,
  industry: name,
  company_name: name,
  slug: slugText.optional(),
  timezone: text(100).refine(isZone, "is not a time zone").nullish(),
  country: text(2).refine(isCountry, "is no country such as DE").optional(),
  onboarding_completed_at: z.iso.datetime({ offset: true }).nullish(),
  sms_optout_append_enabled: flag.optional(),
  sms_optout_append_mode: z.enum(["first", "every"]).optional(),
  sms_optout_disclosure_text: z
    .string()
    .refine((words) => /^.{5,60}$/su.test(words.trim()), "takes 5–60 characters")
    .nullish(),
});

export function userOf(service: Service, id: string): ServiceUser {
  const identity = identityById(service.directory, id);
  const account = service.account(id);
  const profile = account.get<Profile>(
    `SELECT display_name, first_name, last_name, role, industry, company_name, timezone, billing_model,
       sms_optout_append_enabled, sms_optout_append_mode, sms_optout_disclosure_text, onboarding_completed_at
     FROM users WHERE id = ?`,
    id,
  ) as Profile;
  return {
    ...profile,
    id,
    country: accountCountry(account),
    email: identity.email,
    email_verified: identity.email_verified_at ? 1 : 0,
    slug: identity.slug,
    is_admin: identity.is_admin,
    mfa_enabled_at: identity.mfa_enabled_at,
    ...(account.damage && { records_damage: account.damage.message }),
  };
}

export function updateUser(
  service: Service,
  id: string,
  { slug, ...patch }: ProfilePatch & { before?: ProfilePatch },
): ServiceUser {
  if (slug) setSlug(service, id, slug);
  const { email } = identityById(service.directory, id);
  service.account(id).write((tx) => {
    const before = tx.get<LocationFields>("SELECT * FROM users WHERE id = ?", id);
    const profile = mergeWithStored({ ...before, country: accountCountry(tx) }, patch);
    const country = countryAfter(before, profile);
    update(tx, "users", id, { ...(country && { country }), ...profile });
    if (profile.display_name === null || profile.display_name === "") resetDisplayName(tx, email);
    if (knownCountry(tx) !== before?.country) {
      for (const { countryMoved } of Object.values(tx.tables)) {
        countryMoved?.(tx, before?.country ?? null);
      }
    }
    const { timezone: from } = before ?? {};
    const { timezone: to } = profile;
    if (!from || !to || from === to) return;
    for (const { zoneMoved } of Object.values(tx.tables)) zoneMoved?.(tx, from, to);
  });
  return userOf(service, id);
}

type LocationFields = Pick<ServiceUser, "timezone" | "onboarding_completed_at"> & {
  country: CountryCode | null;
};

/**
 * Derives the country from the time zone until the account is set up. Later, a new time zone may only mean that the user is
 * travelling, and the phone numbers still belong to the old country.
 */
function countryAfter(
  before: LocationFields | undefined,
  { timezone }: ProfilePatch,
): string | undefined {
  const isSettled = before?.country && before.onboarding_completed_at;
  return timezone && !isSettled ? countryOfZone(timezone) : undefined;
}

/** Replaces a deleted display name by the full name, because messages need one. */
function resetDisplayName(tx: Tx, email: string): void {
  tx.run(
    `UPDATE users SET display_name =
       coalesce(nullif(trim(concat_ws(' ', first_name, last_name)), ''), ?)`,
    email.replace(/@.*/, ""),
  );
}

/** Adds the profile. Every account has exactly one, from its start. */
export function createProfile(tx: Tx): void {
  insert(tx, "users", { id: tx.userId });
}

/** Gives the account a slug if it has none, because its public pages need one. The user can change it later. */
export function ensureSlug(service: Service, id: string): void {
  const { slug, company_name, display_name, first_name, last_name, email } = userOf(service, id);
  if (slug) return;
  const person = `${first_name ?? ""} ${last_name ?? ""}`;
  const names = [company_name, display_name, person, email.replace(/@.*/, "")];
  const name = names.find((text) => slugOf(text ?? "").length > 2) ?? "shop";
  setSlug(
    service,
    id,
    freeSlug(name, (wanted) => isSlugTaken(service, id, wanted)),
  );
}

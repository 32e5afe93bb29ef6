/** The opt-out note that the account adds to its texts. */
import type { ServiceUser } from "../../../domain/api/identity.ts";

export const DEFAULT_OPTOUT_DISCLOSURE = "Reply STOP to opt out";

export interface OptOutFooterSettings {
  enabled: boolean;
  /** Added to the first text to a person, or to every text. */
  mode: "first" | "every";
  text: string;
}

type Stored = Partial<
  Pick<
    ServiceUser,
    "sms_optout_append_enabled" | "sms_optout_append_mode" | "sms_optout_disclosure_text"
  >
>;

export const optOutFooterOf = (user: Stored = {}): OptOutFooterSettings => ({
  enabled: Number(user.sms_optout_append_enabled) === 1,
  mode: user.sms_optout_append_mode === "every" ? "every" : "first",
  text: user.sms_optout_disclosure_text ?? DEFAULT_OPTOUT_DISCLOSURE,
});

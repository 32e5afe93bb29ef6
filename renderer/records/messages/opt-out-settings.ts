/** What the account adds to its texts about opting out. */
import type { ServiceUser } from "../../../domain/api/identity.ts";

export const DEFAULT_OPTOUT_DISCLOSURE = "Reply STOP to opt out";

export interface OptOutFooterSettings {
  enabled: boolean;
  /** To the first text to somebody, or to all. */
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

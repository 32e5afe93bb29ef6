import type { Appearance } from "../../domain/api/settings.ts";
import { bridge } from "../api/forward.ts";
import { thisSession } from "../api/this-session.ts";
import { useAppearanceStore } from "../stores/appearance.ts";
import { ACCENTS_BY_ID, DEFAULT_ACCENT, type Theme } from "../theme/accents.ts";

type Settings = Record<string, string | null>;
type Choice = { theme?: Theme; accent?: string };

export async function syncAppearanceWithAccount(settings: Settings): Promise<void> {
  const current = thisSession();
  try {
    const { appearance } = await bridge.appearance.get();
    if (!current()) return;
    const { theme, accent, applyFromAccount } = useAppearanceStore.getState();
    const { apply, push } = reconcileAppearance(
      appearance,
      { theme, accent },
      localAppearanceToPush(settings),
      matchMedia("(prefers-color-scheme: dark)").matches,
    );
    if (apply.theme || apply.accent) applyFromAccount(apply);
    if (push.theme || push.accent) await bridge.appearance.save(push);
  } catch {
    // Without the service, this computer keeps its own appearance.
  }
}

/** Returns the settings of this computer that an account without an appearance of its own should get. */
export function localAppearanceToPush({ theme, accent }: Settings): Choice {
  return {
    ...(isTheme(theme) && { theme }),
    ...(accent && accent !== DEFAULT_ACCENT && ACCENTS_BY_ID.has(accent) && { accent }),
  };
}

/** Returns what to apply here, and what to push to the account. The choice of the account wins. */
export function reconcileAppearance(
  account: Partial<Appearance>,
  shown: Required<Choice>,
  local: Choice,
  prefersDark: boolean,
): { apply: Choice; push: Choice } {
  const apply: Choice = {};
  const push: Choice = {};

  const system = prefersDark ? "dark" : "light";
  const theme = account.theme === "system" ? system : account.theme;
  if (isTheme(theme) && theme !== shown.theme) apply.theme = theme;
  if (!theme && local.theme) push.theme = local.theme;

  const { accent } = account;
  if (accent && ACCENTS_BY_ID.has(accent) && accent !== shown.accent) apply.accent = accent;
  if (!accent && local.accent) push.accent = local.accent;

  return { apply, push };
}

const isTheme = (text: string | null | undefined): text is Theme =>
  text === "light" || text === "dark";

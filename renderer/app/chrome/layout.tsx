import { type ReactNode, useEffect, useRef } from "react";
import { useLocation } from "react-router";
import { useAppStore } from "../../stores/app.ts";
import { loadHomeCurrency } from "../../stores/home-currency.ts";
import { useNavLayoutStore } from "../../stores/nav-layout.ts";
import { ErrorBoundary } from "../../ui/error-boundary.tsx";
import { onDemand } from "../../ui/on-demand.ts";
import { usePoll } from "../../ui/use-poll.ts";
import { syncAppearanceWithAccount } from "../appearance-sync.ts";
import { rememberScreen } from "../start-screen.ts";
import { DamageBanner } from "./damage-banner.tsx";
import { NoticeBanner } from "./notice-banner.tsx";
import { RestartBanner } from "./restart-banner.tsx";
import { useScrollPosition } from "./scroll-position.ts";
import { Sidebar } from "./sidebar.tsx";
import { TopBar } from "./top-bar.tsx";
import { UpdateBanner } from "./update-banner.tsx";
import { ZoneBanner } from "./zone-banner.tsx";

const PhoneOverlay = onDemand(
  async () => (await import("../../phone/panel/overlay.tsx")).PhoneOverlay,
);

const BADGES_MAX_AGE_MS = 30_000;
const SYNC_EVERY_MS = 5 * 60_000;

/** Loads settings that were changed on another computer. Many users never restart the program, so this is polled. */
function syncWithAccount(): void {
  void useNavLayoutStore.getState().load();
  void syncAppearanceWithAccount({});
  void loadHomeCurrency();
}

export function AppLayout({ children }: { children: ReactNode }) {
  const { pathname: path, search } = useLocation();
  const main = useRef<HTMLElement>(null);
  useScrollPosition(main);

  const refreshBadges = () =>
    void useAppStore.getState().refreshBadges({ maxAgeMs: BADGES_MAX_AGE_MS });
  useEffect(() => {
    refreshBadges();
    const focused = document.activeElement;
    // Move the focus into the new page, so that keyboard users don't have to tab through the whole sidebar.
    if (focused === document.body || focused?.closest("aside a")) {
      main.current?.focus({ preventScroll: true });
    }
  }, [path]);
  usePoll(refreshBadges, 2 * BADGES_MAX_AGE_MS);
  usePoll(syncWithAccount, SYNC_EVERY_MS);

  useEffect(() => rememberScreen(path + search), [path, search]);

  return (
    <div className="grid h-dvh grid-cols-[var(--sidebar-width)_minmax(0,1fr)]">
      <Sidebar />
      <div className="flex min-h-0 flex-col">
        <RestartBanner />
        <UpdateBanner />
        <TopBar />
        <div className="flex min-h-0 flex-1 flex-col overflow-hidden rounded-tl-lg border-edge border-t border-l bg-sheet">
          <DamageBanner />
          <NoticeBanner />
          <ZoneBanner />
          <main
            ref={main}
            tabIndex={-1}
            className="min-h-0 flex-1 outline-none overflow-x-auto overflow-y-scroll has-data-fills-sheet:overflow-hidden"
          >
            <ErrorBoundary resetKey={path}>{children}</ErrorBoundary>
          </main>
        </div>
      </div>
      <PhoneOverlay />
    </div>
  );
}

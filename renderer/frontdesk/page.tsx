/** Shows the running and recent calls of Ilvy, the AI receptionist, and who answers calls now. */
import { PhoneOutgoing, Settings2 } from "lucide-react";
import { useState } from "react";
import { useNavigate } from "react-router";
import { apiClient } from "../api/client.ts";
import { useStopOnLeaving } from "../records/calls/player.ts";
import { PageAwaited } from "../records/page-states.tsx";
import { SecondaryButton } from "../ui/button.tsx";
import { classes } from "../ui/classes.ts";
import { Callout, PageHeader } from "../ui/page.tsx";
import { useLoad } from "../ui/use-load.ts";
import { usePoll } from "../ui/use-poll.ts";
import { CallOutDialog } from "./call-out.tsx";
import { Followups } from "./followups.tsx";
import { LiveCall } from "./live-call.tsx";
import { ModeCard } from "./mode-card.tsx";
import { RecentCalls } from "./recent-calls.tsx";
import { Totals } from "./totals.tsx";

const POLL_MS = 5_000;

async function loadOverview() {
  const { aiCalls, frontdeskSettings } = apiClient;
  const [active, recent, totals, settings] = await Promise.all([
    aiCalls.active(),
    aiCalls.list(50, 0),
    aiCalls.stats(),
    frontdeskSettings.get(),
  ]);
  return { active: active.calls, recent: recent.calls, totals, settings };
}

export function FrontdeskPage() {
  const load = useLoad(loadOverview, []);
  const [isCallingOut, setCallingOut] = useState(false);
  const navigate = useNavigate();
  usePoll(load.reload, POLL_MS);
  useStopOnLeaving();
  if (load.state !== "loaded") return <PageAwaited load={load} />;
  const { active, recent, totals, settings } = load.value;
  const configure = () => navigate("/settings/frontdesk");
  const isLive = active.length > 0;
  return (
    <div className="px-(--content-inset) py-5">
      <PageHeader
        title="Frontdesk"
        sub="Your AI rep — what Frontdesk is doing right now and what it did recently."
        actions={
          <>
            <SecondaryButton icon={PhoneOutgoing} onClick={() => setCallingOut(true)}>
              Have Ilvy call
            </SecondaryButton>
            <SecondaryButton icon={Settings2} onClick={configure}>
              Configure
            </SecondaryButton>
          </>
        }
      />
      <div className="mt-6 grid gap-6 xl:grid-cols-[minmax(0,1fr)_300px] xl:grid-rows-[auto_1fr]">
        <div className="flex min-w-0 flex-col gap-4 empty:hidden">
          {!settings.ilvy_enabled && !settings.off_because && (
            <Callout
              tone="info"
              title="Set up Frontdesk"
              body="Tell Ilvy about your business, and choose the number that she answers."
              action={<SecondaryButton onClick={configure}>Set up</SecondaryButton>}
            />
          )}
          {isLive && (
            <section aria-label="Active calls">
              <h2 className="mb-2 flex items-center gap-3 text-lead">
                <span className="size-2 animate-breathe rounded-full bg-danger shadow-[0_0_0_3px_color-mix(in_srgb,var(--danger)_20%,transparent)]" />
                Active now ({active.length})
              </h2>
              <div className="flex flex-col gap-4">
                {active.map((call) => (
                  <LiveCall key={call.id} call={call} onEnded={load.reload} />
                ))}
              </div>
            </section>
          )}
        </div>
        <div
          className={classes("xl:col-start-2 xl:row-span-2 xl:row-start-1", isLive && "xl:mt-7")}
        >
          <ModeCard
            settings={settings}
            onChanged={(next) => load.change((now) => ({ ...now, settings: next }))}
          />
        </div>
        <div className="flex min-w-0 flex-col gap-6 xl:col-start-1">
          <Totals totals={totals} />
          <RecentCalls calls={recent} />
          <Followups />
        </div>
      </div>
      {isCallingOut && (
        <CallOutDialog onCalled={load.reload} onClose={() => setCallingOut(false)} />
      )}
    </div>
  );
}

import { ChevronDown, ConciergeBell } from "lucide-react";
import { useEffect, useState } from "react";
import { useSearchParams } from "react-router";
import { toast } from "sonner";
import type { AiCall, AiCallWithTranscript } from "../../domain/api/frontdesk.ts";
import { apiClient } from "../api/client.ts";
import { EmptyState } from "../records/page-states.tsx";
import { classes } from "../ui/classes.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { Menu } from "../ui/menu.tsx";
import { CallDialog } from "./call-dialog.tsx";
import { CallRow } from "./call-row.tsx";
import { isOutcome, OUTCOMES, scriptName } from "./call-texts.ts";

export function RecentCalls({ calls }: { calls: readonly AiCall[] }) {
  const [script, setScript] = useState<string | null>(null);
  const [outcome, setOutcome] = useState<string | null>(null);
  const [open, setOpen] = useState<AiCallWithTranscript | null>(null);
  const isFiltered = script !== null || outcome !== null;
  const shown = calls.filter(
    (call) =>
      (!script || call.playbook_key === script) && (!outcome || call.summary_outcome === outcome),
  );

  // The home screen links to single calls.
  const [query, setQuery] = useSearchParams();
  const linkedId = query.get("call");
  useEffect(() => {
    if (!linkedId) return;
    setQuery({}, { replace: true });
    show(linkedId);
  }, [linkedId]);

  async function show(id: string) {
    try {
      setOpen((await apiClient.aiCalls.get(id)).call);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Couldn't load that call."));
    }
  }
  return (
    <section aria-label="Recent calls">
      <header className="mb-2 flex min-h-7 flex-wrap items-center gap-2">
        <h2 className="mr-auto text-lead">
          Recent calls
          {isFiltered && (
            <span className="ml-2 font-normal text-muted text-small">
              {shown.length} of {calls.length}
            </span>
          )}
        </h2>
        <FilterMenu
          label="Playbook"
          value={script}
          keys={calls.map(({ playbook_key }) => playbook_key)}
          nameOf={scriptName}
          onChange={setScript}
        />
        <FilterMenu
          label="Outcome"
          value={outcome}
          keys={calls.map(({ summary_outcome }) => summary_outcome)}
          nameOf={(key) => (isOutcome(key) ? OUTCOMES[key].badge : key)}
          onChange={setOutcome}
        />
        {isFiltered && (
          <button
            type="button"
            onClick={() => {
              setScript(null);
              setOutcome(null);
            }}
            className="rounded-sm text-small underline underline-offset-4"
          >
            Clear
          </button>
        )}
      </header>
      {shown.length > 0 ? (
        <ul className="overflow-hidden rounded-lg border border-line">
          {shown.map((call) => (
            <CallRow key={call.id} call={call} onOpen={() => show(call.id)} />
          ))}
        </ul>
      ) : (
        <div className="rounded-lg border border-line">
          <EmptyState
            variant="plain"
            icon={ConciergeBell}
            title={isFiltered ? "No calls match your filters." : "No Frontdesk calls yet."}
            hint={isFiltered ? undefined : "Each call that Ilvy takes stands here, summed up."}
          />
        </div>
      )}
      {open && <CallDialog call={open} onClose={() => setOpen(null)} />}
    </section>
  );
}

interface FilterMenuProps {
  label: string;
  value: string | null;
  /** The keys of all calls. The menu is hidden if they are all the same. */
  keys: readonly (string | null)[];
  nameOf: (key: string) => string;
  onChange: (value: string | null) => void;
}

function FilterMenu({ label, value, keys, nameOf, onChange }: FilterMenuProps) {
  const options = [...new Set(keys)].filter((key) => key !== null).sort();
  if (options.length < 2 && !value) return null;
  return (
    <Menu
      align="end"
      trigger={
        <button
          type="button"
          className={classes(
            "inline-flex h-7 items-center gap-1 rounded-full border px-2.5 text-small",
            value
              ? "border-accent text-accent-ink"
              : "border-edge hover:border-edge-strong hover:bg-quiet",
          )}
        >
          <span className={classes(!value && "text-second")}>{label}:</span>
          <span className="font-medium">{value ? nameOf(value) : "All"}</span>
          <ChevronDown size={12} className="ml-0.5" />
        </button>
      }
      items={[
        { label: "All", checked: value === null, onClick: () => onChange(null) },
        ...options.map((key, i) => ({
          label: nameOf(key),
          checked: key === value,
          apart: i === 0,
          onClick: () => onChange(key),
        })),
      ]}
    />
  );
}

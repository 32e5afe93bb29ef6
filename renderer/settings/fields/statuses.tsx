import { type FormEvent, useEffect, useState } from "react";
import { toast } from "sonner";
import type { AppliedTradeReply, ContactStatusRecord } from "../../../domain/api/deals.ts";
import type { RoleSuggestion } from "../../../domain/api/onboarding.ts";
import { apiClient } from "../../api/client.ts";
import { useAdding } from "../../records/form/use-adding.ts";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { countOf } from "../../ui/counts.ts";
import { SelectInput, TextInput } from "../../ui/input.tsx";
import { SettingsSection } from "../../ui/page.tsx";
import { findTagByName } from "../../ui/tags.ts";
import { SortableList, withNewOrder } from "../sortable-list.tsx";
import { useSettingsData } from "../use-settings-data.tsx";
import { ContactStatusRow, StatusColourPicker, type UpdateStatus } from "./status-row.tsx";

const DEFAULT_COLOR = "#0EA5E9";

export function ContactStatusesSettings() {
  const { data, change, state } = useSettingsData(apiClient.contactStatuses.list);
  const statuses = (data?.statuses ?? []).toSorted((a, b) => a.position - b.position);
  const withoutStatus = data?.none_count ?? 0;

  function move(status: ContactStatusRecord, step: 1 | -1) {
    const ids = statuses.map(({ id }) => id);
    const from = ids.indexOf(status.id);
    ids.splice(from + step, 0, ...ids.splice(from, 1));
    return change(() => apiClient.contactStatuses.reorder(ids), {
      failed: "Reorder failed.",
      applyNow: (reply) => ({ ...reply, statuses: withNewOrder(reply.statuses, ids) }),
    });
  }

  const update: UpdateStatus = ({ id }, save, shown) =>
    change(() => save((fields) => apiClient.contactStatuses.update(id, fields)), {
      failed: "Save failed.",
      applyNow: (reply) => ({
        ...reply,
        statuses: reply.statuses.map((status) =>
          // A new default status replaces the old one.
          status.id === id
            ? { ...status, ...shown }
            : { ...status, is_default: status.is_default && !shown.is_default },
        ),
      }),
    });

  return (
    <SettingsSection
      title="Contact statuses"
      sub="Where you are with each person — one status at a time. Filter your contacts by it, start a workflow when it changes, or send a campaign to everyone in one."
    >
      <NewStatusForm
        statuses={statuses}
        onCreate={(fields) =>
          change(() => apiClient.contactStatuses.create(fields), {
            done: "Status added.",
            failed: "Could not add it.",
            itemName: fields.name,
          })
        }
      />
      <p className="mt-3 mb-4 text-muted text-small">
        The starred status is what a new contact gets when nothing else sets one.
        {withoutStatus > 0 &&
          ` ${countOf(withoutStatus, "contact has", "contacts have")} no status — select them on the Contacts list to set one.`}
      </p>
      {state ??
        (statuses.length === 0 ? (
          <p className="rounded-lg border border-line px-6 py-3.5 text-second">
            No statuses. Add one above, or an industry's set below.
          </p>
        ) : (
          <SortableList items={statuses}>
            {(status) => (
              <ContactStatusRow
                status={status}
                others={statuses.filter((other) => other !== status)}
                isFirst={status === statuses[0]}
                isLast={status === statuses.at(-1)}
                onMove={(step) => move(status, step)}
                onUpdate={update}
                onDelete={(moveTo) =>
                  change(() => apiClient.contactStatuses.remove(status.id, moveTo), {
                    done: ({ moved }) =>
                      moved > 0
                        ? `Deleted "${status.name}" and moved ${countOf(moved, "contact")}.`
                        : `Deleted "${status.name}".`,
                    failed: "Delete failed.",
                  })
                }
              />
            )}
          </SortableList>
        ))}
      <IndustrySet
        onAdd={(id) =>
          change(() => apiClient.contactStatuses.applyTemplate(id), {
            done: addedText,
            failed: "Could not add it.",
          })
        }
      />
    </SettingsSection>
  );
}

interface NewStatusFormProps {
  statuses: readonly ContactStatusRecord[];
  onCreate: (fields: { name: string; color: string }) => Promise<boolean>;
}

function NewStatusForm({ statuses, onCreate }: NewStatusFormProps) {
  const { values, set, add, isAdding } = useAdding({ typed: "" });
  const [color, setColor] = useState(DEFAULT_COLOR);

  function create(event: FormEvent) {
    event.preventDefault();
    const name = values.typed.trim();
    if (!name) {
      toast.error("Give the status a name first.");
    } else if (findTagByName(statuses, name)) {
      toast.error(`There is already a status called "${name}".`);
    } else {
      void add(() => onCreate({ name, color }));
    }
  }

  return (
    <form onSubmit={create} className="flex flex-wrap items-center gap-3">
      <TextInput
        aria-label="New status name"
        autoComplete="off"
        maxLength={60}
        placeholder="New status name…"
        value={values.typed}
        onChange={({ target }) => set({ typed: target.value })}
        className="min-w-48 flex-1 max-lg:basis-full"
      />
      <StatusColourPicker value={color} onChange={setColor} />
      <PrimaryButton loading={isAdding}>Add status</PrimaryButton>
    </form>
  );
}

function IndustrySet({ onAdd }: { onAdd: (id: string) => Promise<boolean> }) {
  const [industries, setIndustries] = useState<RoleSuggestion[]>([]);
  const [chosen, setChosen] = useState("");
  const [adding, setAdding] = useState(false);
  useEffect(() => {
    apiClient.onboarding.roleSuggestions().then(
      ({ suggestions }) => setIndustries(suggestions),
      () => {},
    );
  }, []);

  async function add(event: FormEvent) {
    event.preventDefault();
    setAdding(true);
    await onAdd(chosen);
    setAdding(false);
  }

  return (
    <form onSubmit={add} className="mt-8">
      <h3 className="font-semibold">Add an industry's set</h3>
      <p className="mb-3 text-second">
        Adds the statuses and pipelines that industry starts with — real estate adds Buyers and
        Sellers pipelines, for example. Nothing you have is removed or renamed.
      </p>
      <div className="flex gap-2">
        <SelectInput
          aria-label="Industry"
          value={chosen}
          onChange={({ target }) => setChosen(target.value)}
          className="max-w-70"
        >
          <option value="">Pick an industry…</option>
          {industries.map(({ id, label }) => (
            <option key={id} value={id}>
              {label}
            </option>
          ))}
        </SelectInput>
        <SecondaryButton type="submit" disabled={!chosen || adding}>
          Add
        </SecondaryButton>
      </div>
    </form>
  );
}

function addedText({ added, label }: AppliedTradeReply): string {
  const statuses = added.statuses.length;
  const pipelines = added.pipelines.length;
  const parts = [
    statuses > 0 && countOf(statuses, "status", "statuses"),
    pipelines > 0 && `pipeline${pipelines === 1 ? "" : "s"} ${added.pipelines.join(", ")}`,
  ].filter(Boolean);
  return parts.length > 0
    ? `Added ${parts.join(" and ")} from ${label}.`
    : `You already have everything in ${label}.`;
}

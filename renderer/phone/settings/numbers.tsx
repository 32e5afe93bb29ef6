import { Pencil, Star, Trash2 } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import type { TwilioNumber } from "../../../domain/api/phone.ts";
import { defaultCallerNumber } from "../../../domain/phone.ts";
import { apiClient } from "../../api/client.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { type SaveFields, useFields } from "../../records/form/use-fields.ts";
import {
  type Change,
  RowForm,
  RowFormButtons,
  RowTool,
  SettingsListRow,
  SortableList,
  withNewOrder,
} from "../../settings/index.ts";
import { TextInput } from "../../ui/input.tsx";
import { formatPhone } from "../../ui/phone.ts";
import { StatusPill } from "../../ui/pill.tsx";
import { VoiceOptions } from "./voice-options.tsx";

interface NumbersListProps {
  numbers: readonly TwilioNumber[];
  change: Change<TwilioNumber[]>;
}

export function NumbersList({ numbers, change }: NumbersListProps) {
  const [renamedId, setRenamedId] = useState<string | null>(null);

  async function remove({ id, phone_number }: TwilioNumber) {
    const last = numbers.length === 1 ? " and you will have no number here" : "";
    const sure = await confirmDelete({
      title: "Remove number from Halvery?",
      body: `${formatPhone(phone_number)} will be removed from Halvery${last}. The number stays in your Twilio account — to stop paying Twilio for it, release it from the Twilio Console. If it pointed somewhere else before you connected it to Halvery, its calls and texts go back there. Message history is kept.`,
      confirmLabel: "Remove",
    });
    if (!sure) return;
    await change(() => apiClient.numbers.release(id), {
      done: "Number removed from Halvery. It is still on your Twilio account.",
      failed: "Could not remove the number.",
    });
  }
  const rename = ({ id }: TwilioNumber, save: SaveLabel) =>
    change(
      () =>
        save(({ label, before }) =>
          apiClient.twilio.numbers.updateLabel(id, { label: label?.trim() || null, before }),
        ),
      { failed: "Failed to update label." },
    );

  if (numbers.length === 0) return null;
  return (
    <SortableList
      items={[...numbers].sort((a, b) => a.position - b.position)}
      onReorder={(ids) =>
        change(() => apiClient.twilio.numbers.reorder(ids), {
          failed: "Reorder failed.",
          applyNow: (all) => withNewOrder(all, ids),
        })
      }
    >
      {(number) => {
        if (number.id === renamedId) {
          return (
            <LabelForm
              number={number}
              onClose={() => setRenamedId(null)}
              onSave={(save) => rename(number, save)}
            />
          );
        }
        const isDefault = number.is_default === 1;
        if (number.frontdesk_managed === 1) return <FrontdeskNumber number={number} />;
        return (
          <div className="min-w-0 flex-1">
            <div className="flex min-h-12 items-center">
              <SettingsListRow
                tools={
                  <>
                    <RowTool
                      icon={Star}
                      label={isDefault ? "Texts go out from this number" : "Set as default"}
                      aria-pressed={isDefault}
                      onClick={() =>
                        isDefault ||
                        change(() => apiClient.twilio.numbers.setDefault(number.id), {
                          failed: "Failed to set default.",
                          applyNow: (all) =>
                            all.map((existing) => ({
                              ...existing,
                              is_default: existing.id === number.id ? 1 : 0,
                            })),
                        })
                      }
                      activeClass={isDefault && "text-star! *:fill-current"}
                    />
                    <RowTool icon={Pencil} label="Rename" onClick={() => setRenamedId(number.id)} />
                    <RowTool
                      icon={Trash2}
                      label="Remove from Halvery"
                      onClick={() => remove(number)}
                    />
                  </>
                }
              >
                <span className="font-medium">{formatPhone(number.phone_number)}</span>
                <span className="truncate text-second">{number.label}</span>
                {isDefault && <StatusPill>Default</StatusPill>}
              </SettingsListRow>
            </div>
            {number.problem && (
              <p role="alert" className="-mt-1 mb-3 text-small text-warning">
                {number.problem}
              </p>
            )}
            <VoiceOptions
              number={number}
              isCaller={number.id === defaultCallerNumber(numbers)?.id}
              change={change}
            />
          </div>
        );
      }}
    </SortableList>
  );
}

const FrontdeskNumber = ({ number }: { number: TwilioNumber }) => (
  <SettingsListRow>
    <span className="font-medium">{formatPhone(number.phone_number)}</span>
    <span className="min-w-0 flex-1 text-second">
      Ilvy answers it; forward your line to it. Manage it under{" "}
      <Link to="/settings/frontdesk" className="font-medium text-ink underline">
        Frontdesk
      </Link>
      .
    </span>
    <StatusPill>Frontdesk</StatusPill>
  </SettingsListRow>
);

type SaveLabel = SaveFields<Pick<TwilioNumber, "label">>;

interface LabelFormProps {
  number: TwilioNumber;
  onSave: (save: SaveLabel) => Promise<boolean>;
  onClose: () => void;
}

function LabelForm({ number, onSave, onClose }: LabelFormProps) {
  const { values, set, save } = useFields({ label: number.label });
  const label = values.label ?? "";
  return (
    <RowForm
      onSubmit={() => label.trim() === (number.label ?? "") || onSave(save)}
      onClose={onClose}
    >
      <span className="font-medium">{formatPhone(number.phone_number)}</span>
      <TextInput
        autoFocus
        aria-label="Label"
        placeholder="e.g. Sales line"
        value={label}
        onChange={(event) => set({ label: event.target.value })}
        onBlur={({ target, relatedTarget }) => {
          // Don't save when the focus moves to the buttons of this form.
          if (!target.form?.contains(relatedTarget)) target.form?.requestSubmit();
        }}
        className="max-w-60"
      />
      <RowFormButtons onCancel={onClose} />
    </RowForm>
  );
}

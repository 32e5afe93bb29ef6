/** Edits what mail programs show before an email is opened: subject, preview text and sender. */
import { ChevronDown, ChevronRight } from "lucide-react";
import { useRef, useState } from "react";
import type { EmailDesign } from "../../../domain/email-design/design.ts";
import { SenderAddressInput } from "../../records/messages/sender-address.tsx";
import { FormField } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";
import type { EmailBuilderProps } from "./builder.tsx";
import { MergeTagToggle } from "./merge-tags.tsx";

interface SettingsCardProps extends EmailBuilderProps {
  /** Emails without a sender's name bear this one. */
  businessName?: string | null;
}

export function SettingsCard(props: SettingsCardProps) {
  const { design, onChange, editable, sender, businessName } = props;
  const [isOpen, setOpen] = useState(true);
  const subject = useRef<HTMLInputElement>(null);
  const { defaults, domains, stale } = sender;
  const set = (change: EmailDesign) => onChange((old) => ({ ...old, ...change }));
  const common = { domains, stale, disabled: !editable };
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    <section className="px-(--content-inset) pb-4">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="flex h-9 items-center gap-2 rounded-md font-medium hover:underline"
      >
        <Chevron size={12} />
        Email settings (subject, from, preheader)
      </button>
      {isOpen && (
        <fieldset
          disabled={!editable}
          className="grid grid-cols-2 gap-x-4 gap-y-3 pt-1 max-lg:grid-cols-1"
        >
          <div className="flex flex-col gap-1">
            <FormField label="Subject line">
              <TextInput
                ref={subject}
                value={design.subject ?? ""}
                placeholder="The first thing your recipient sees"
                onChange={({ target }) => set({ subject: target.value })}
              />
            </FormField>
            {editable && (
              <MergeTagToggle
                field={subject}
                onChange={(edit) =>
                  onChange((old) => ({ ...old, subject: edit(old.subject ?? "") }))
                }
              />
            )}
          </div>
          <FormField label="Preheader">
            <TextInput
              value={design.preheader ?? ""}
              placeholder="Preview text after the subject (optional)"
              onChange={({ target }) => set({ preheader: target.value })}
            />
          </FormField>
          <FormField label="From name">
            <TextInput
              value={design.from_name ?? defaults?.from_name ?? ""}
              placeholder={defaults?.from_name || businessName || "Your business"}
              onChange={({ target }) => set({ from_name: target.value })}
            />
          </FormField>
          <SenderAddressInput
            label="From email"
            value={design.from_email ?? defaults?.from_email ?? ""}
            placeholder={defaults?.from_email || "hello@northfield-joinery.example"}
            onChange={(from_email) => set({ from_email })}
            {...common}
          />
          <SenderAddressInput
            label={
              <>
                Reply-To <span className="font-normal text-muted">— optional</span>
              </>
            }
            hint="Where replies land. Defaults to the From address. Use a mailbox connected under Settings → Email if you want reply-based step skipping to work."
            value={design.reply_to ?? ""}
            placeholder={
              design.from_email || defaults?.from_email || "replies@northfield-joinery.example"
            }
            onChange={(typed) =>
              onChange(({ reply_to: _, ...old }) => {
                const reply_to = typed.trim();
                return reply_to ? { ...old, reply_to } : old;
              })
            }
            {...common}
          />
        </fieldset>
      )}
    </section>
  );
}

/** Each variant is sent to an equal part of the recipients. */
import { Copy, Plus, Trash2 } from "lucide-react";
import { SecondaryButton } from "../../../ui/button.tsx";
import { SegmentedControl } from "../../../ui/choice.tsx";
import { FormField } from "../../../ui/form.tsx";
import { TextInput } from "../../../ui/input.tsx";
import { showUndoToast } from "../../../ui/toast.tsx";
import {
  type DraftVariant,
  getMessage,
  newVariant,
  VARIANT_LETTERS,
  withVariant,
  withVariants,
} from "../draft.ts";
import { useEditor } from "../use-editor.ts";
import type { OpenMessage } from "./open-message.ts";
import { TextMessage } from "./text.tsx";

interface VariantsProps {
  message: OpenMessage;
  variant: DraftVariant;
  onChoose: (id: string) => void;
}

export function Variants({ message: { path, channel }, variant, onChoose }: VariantsProps) {
  const { campaign, draft, edit } = useEditor();
  const { variants } = draft.test;
  const editable = campaign.status === "draft";
  const position = variants.indexOf(variant);
  const letter = VARIANT_LETTERS[position];
  const source = variants.at(position - 1) as DraftVariant;
  const change = (changes: Partial<DraftVariant>) =>
    edit((old) => withVariant(old, variant.id, changes));

  function add() {
    const added = newVariant(variants.length);
    edit((old) => withVariants(old, [...old.test.variants, added]));
    onChoose(added.id);
  }
  function remove() {
    const others = variants.filter((other) => other !== variant);
    edit((old) => withVariants(old, others));
    onChoose((others[position] ?? others.at(-1))?.id ?? "");
    showUndoToast(`Variant ${letter} removed.`, async () =>
      edit((old) => {
        const { variants: now } = old.test;
        const hasRoom = now.length < VARIANT_LETTERS.length;
        return hasRoom ? withVariants(old, now.toSpliced(position, 0, variant)) : old;
      }),
    );
  }
  const copy = () =>
    change({
      message: getMessage(draft, { ...path, variant: source.id }, channel),
      ...(channel === "email" && source.subject !== undefined && { subject: source.subject }),
    });

  return (
    <section aria-label="Versions" className="flex flex-col gap-3">
      <div className="flex flex-wrap items-center gap-2">
        <SegmentedControl
          aria-label="Version"
          value={variant.id}
          onChange={onChoose}
          options={variants.map(({ id }, index) => ({
            value: id,
            label: `Variant ${VARIANT_LETTERS[index]}`,
          }))}
        />
        {editable && variants.length < VARIANT_LETTERS.length && (
          <SecondaryButton icon={Plus} onClick={add}>
            Add variant
          </SecondaryButton>
        )}
        {editable && (
          <SecondaryButton icon={Copy} onClick={copy}>
            Copy from Variant {VARIANT_LETTERS[variants.indexOf(source)]}
          </SecondaryButton>
        )}
        {editable && variants.length > 2 && (
          <SecondaryButton icon={Trash2} onClick={remove}>
            Remove Variant {letter}
          </SecondaryButton>
        )}
      </div>
      {editable && (
        <p className="text-second">
          {channel === "sms"
            ? "Each variant sends its own message."
            : "Each variant has its own subject and body."}
        </p>
      )}
      <div className="grid max-w-180 grid-cols-2 gap-4 max-md:grid-cols-1">
        <FormField label="Variant name">
          <TextInput
            value={variant.name}
            placeholder={`Variant ${letter}`}
            disabled={!editable}
            onChange={({ target }) => change({ name: target.value })}
          />
        </FormField>
        {channel === "email" && (
          <FormField
            label={
              <>
                Subject override{" "}
                <span className="font-normal text-muted">
                  (leave blank to use the email-level subject)
                </span>
              </>
            }
          >
            <TextInput
              value={variant.subject ?? ""}
              placeholder="Different subject for this variant"
              disabled={!editable}
              onChange={({ target }) => change({ subject: target.value })}
            />
          </FormField>
        )}
      </div>
      {channel === "sms" && (
        <TextMessage
          key={variant.id}
          path={path}
          editable={editable}
          label="Message for this variant"
          placeholder="Different wording for this variant"
          hint="Merge tags work here, same as the main message."
        />
      )}
    </section>
  );
}

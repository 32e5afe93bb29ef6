import { X } from "lucide-react";
import type { Block } from "../../../../domain/email-design/design.ts";
import { updateBlock } from "../../../../domain/email-design/tree.ts";
import { CardAction } from "../../../ui/card.tsx";
import { focusBlock } from "../focus.ts";
import { labelOf } from "../kinds.ts";
import { useBuilder } from "../view.ts";
import { FIELDS } from "./fields.tsx";
import { type BlockForm, BlockFormContext } from "./form.ts";

export function BlockInspector({ block }: { block: Block }) {
  const { view, editable, renderOptions, editBlocks } = useBuilder();
  const { id, type, props } = block;
  const change = (edit: (props: BlockForm["props"]) => BlockForm["props"]) =>
    editBlocks((blocks) =>
      updateBlock(blocks, id, (old) => ({ ...old, props: edit(old.props) }) as Block),
    );
  const form: BlockForm = {
    props,
    look: renderOptions.look,
    editable,
    patch: (changes) => change((old) => ({ ...old, ...changes })),
    change,
  };
  const Fields = FIELDS[type];
  return (
    <BlockFormContext value={form}>
      <header className="flex h-11 items-center justify-between">
        <h2 className="font-semibold">{labelOf(type)} block</h2>
        <CardAction
          icon={X}
          onClick={() => {
            view.setState({ selected: null });
            focusBlock(id);
          }}
        >
          Deselect
        </CardAction>
      </header>
      {/* Without ligatures, all characters of HTML code can be told apart. */}
      <fieldset
        data-block-fields
        disabled={!editable}
        onKeyDown={({ key }) => key === "Escape" && focusBlock(id)}
        className="flex flex-col gap-4 [font-variant-ligatures:none]"
      >
        <Fields />
      </fieldset>
    </BlockFormContext>
  );
}

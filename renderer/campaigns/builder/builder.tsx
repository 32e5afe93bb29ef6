import { type RefObject, useMemo, useRef, useState } from "react";
import type { ResendStatus, SendingDomain } from "../../../domain/api/campaigns/sending.ts";
import { type LetterBusiness, newBlock, oneLineAddress } from "../../../domain/letter/defaults.ts";
import type { BlockType, Letter } from "../../../domain/letter/letter.ts";
import { lookOf } from "../../../domain/letter/look.ts";
import { findBlock, insertBlock, ROOT } from "../../../domain/letter/tree.ts";
import { apiClient } from "../../api/client.ts";
import { classes } from "../../ui/classes.ts";
import { useLoad } from "../../ui/use-load.ts";
import { Canvas } from "./canvas.tsx";
import { CarriedChip } from "./carried-chip.tsx";
import { showBlock } from "./focus.ts";
import { BlockInspector } from "./inspector/inspector.tsx";
import { GlobalStyles } from "./inspector/styles.tsx";
import { Palette } from "./palette.tsx";
import { placed } from "./places.ts";
import { SettingsCard } from "./settings-card.tsx";
import { type Builder, BuilderContext, blocksOf, newView, useView } from "./view.ts";

export interface EmailBuilderProps {
  letter: Letter;
  /**
   * Takes the change, not the letter: a picture may arrive after the builder is gone, and belongs into the letter as it is
   * by then. The function of a `useState` does.
   */
  onChange: (edit: (letter: Letter) => Letter) => void;
  editable: boolean;
  sender: LetterSender;
}

/** From where letters can come. */
export interface LetterSender {
  /** Of letters that name no other. */
  usual: Pick<ResendStatus, "from_name" | "from_email"> | null;
  domains: SendingDomain[];
  /** The domains may have changed since they were last heard of. */
  stale: boolean;
}

const PANE = "sticky top-(--builder-top) max-h-[calc(100cqh-var(--builder-top))] overflow-y-auto";

export function EmailBuilder({ letter, onChange, editable, sender }: EmailBuilderProps) {
  const business = useBusiness();
  const now = useRef({ letter, onChange, business });
  now.current = { letter, onChange, business };
  const [actions] = useState(() => actionsOn(now));
  const { styles } = letter;
  const builder = useMemo(
    () => ({
      ...actions,
      editable,
      drawing: { look: lookOf(styles), address: business?.address, isDraft: editable },
    }),
    [actions, editable, styles, business],
  );
  return (
    <BuilderContext value={builder}>
      <div data-builder>
        <SettingsCard letter={letter} onChange={onChange} editable={editable} sender={sender} />
        <div className="relative flex min-h-[calc(100cqh-var(--builder-top))] border-line border-t">
          <aside aria-label="Blocks" className="w-50 shrink-0 border-line border-r max-xl:w-14">
            <div className={PANE}>
              <Palette onAdd={actions.add} />
            </div>
          </aside>
          <Workbench letter={letter} onChange={onChange} />
        </div>
      </div>
      <CarriedChip />
    </BuilderContext>
  );
}

/** The canvas, and beside it what concerns the chosen block, or else the whole letter. */
function Workbench({ letter, onChange }: Pick<EmailBuilderProps, "letter" | "onChange">) {
  const blocks = blocksOf(letter.blocks);
  const selected = useView((view) => view.selected);
  const [showsStyles, setShowsStyles] = useState(false);
  const chosen = selected === null ? null : findBlock(blocks, selected)?.block;
  return (
    <>
      <Canvas blocks={blocks} onStyles={() => setShowsStyles(!showsStyles)} />
      <aside
        aria-label="Properties"
        className={classes(
          "w-72 shrink-0 border-line border-l max-lg:pointer-events-none max-lg:absolute max-lg:inset-y-0 max-lg:right-4 max-lg:z-40 max-lg:border-0 max-lg:pt-13",
          !chosen && !showsStyles && "max-lg:hidden",
        )}
      >
        <div
          className={classes(
            PANE,
            "px-5 pb-6 max-lg:pointer-events-auto max-lg:top-[calc(var(--builder-top)+52px)] max-lg:max-h-[calc(100cqh-var(--builder-top)-68px)] max-lg:rounded-lg max-lg:bg-float max-lg:shadow-float",
          )}
        >
          {chosen ? (
            <BlockInspector key={chosen.id} block={chosen} />
          ) : (
            <GlobalStyles styles={letter.styles} onChange={onChange} />
          )}
        </div>
      </aside>
    </>
  );
}

interface Now extends Pick<EmailBuilderProps, "letter" | "onChange"> {
  business?: LetterBusiness;
}

function actionsOn(now: RefObject<Now>) {
  const view = newView();
  const blocks = () => blocksOf(now.current.letter.blocks);
  const editBlocks: Builder["editBlocks"] = (edit) =>
    now.current.onChange((letter) => ({ ...letter, blocks: edit(blocksOf(letter.blocks)) }));
  return {
    view,
    blocks,
    editBlocks,
    add(type: BlockType) {
      const block = newBlock(type, now.current.business);
      editBlocks((old) => insertBlock(old, block, ROOT));
      view.setState({ selected: block.id });
      showBlock(block.id);
    },
    drop() {
      const { carried, place } = view.getState();
      view.setState({ carried: null, place: null, pointer: null });
      if (!carried || !place) return;
      const { id, type } = carried;
      const moved = id ? findBlock(blocks(), id)?.block : newBlock(type, now.current.business);
      if (!moved) return;
      editBlocks((old) => placed(old, moved, place));
      if (!id) view.setState({ selected: moved.id });
    },
  };
}

/** For footers, which the law wants to name it. */
function useBusiness(): LetterBusiness | undefined {
  const load = useLoad(async () => {
    const { settings } = await apiClient.invoiceSettings.get();
    return {
      name: settings.business_name?.trim() || null,
      address: oneLineAddress(settings.business_address),
    };
  }, []);
  return load.state === "loaded" ? load.value : undefined;
}

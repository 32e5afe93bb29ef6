import { type RefObject, useMemo, useRef, useState } from "react";
import type { ResendStatus, SendingDomain } from "../../../domain/api/campaigns/sending.ts";
import {
  type FooterBusiness,
  newBlock,
  oneLineAddress,
} from "../../../domain/email-design/defaults.ts";
import type { BlockType, EmailDesign } from "../../../domain/email-design/design.ts";
import { lookOf } from "../../../domain/email-design/look.ts";
import { findBlock, insertBlock, ROOT } from "../../../domain/email-design/tree.ts";
import { apiClient } from "../../api/client.ts";
import { classes } from "../../ui/classes.ts";
import { useLoad } from "../../ui/use-load.ts";
import { Canvas } from "./canvas.tsx";
import { DragPreview } from "./drag-preview.tsx";
import { withBlockAt } from "./drop-targets.ts";
import { showBlock } from "./focus.ts";
import { BlockInspector } from "./inspector/inspector.tsx";
import { GlobalStyles } from "./inspector/styles.tsx";
import { Palette } from "./palette.tsx";
import { SettingsCard } from "./settings-card.tsx";
import { type Builder, BuilderContext, blocksOf, newView, useView } from "./view.ts";

export interface EmailBuilderProps {
  design: EmailDesign;
  /**
   * Gets a function instead of the changed email. An upload may end after the builder was closed, and then has to
   * change the email as it is at that time. A `useState` setter works here.
   */
  onChange: (edit: (design: EmailDesign) => EmailDesign) => void;
  editable: boolean;
  sender: EmailSender;
}

/** The addresses from which emails can be sent. */
export interface EmailSender {
  defaults: Pick<ResendStatus, "from_name" | "from_email"> | null;
  domains: SendingDomain[];
  /** Whether the domains may be out of date. */
  stale: boolean;
}

const PANE = "sticky top-(--builder-top) max-h-[calc(100cqh-var(--builder-top))] overflow-y-auto";

export function EmailBuilder({ design, onChange, editable, sender }: EmailBuilderProps) {
  const business = useBusiness();
  const latest = useRef({ design, onChange, business });
  latest.current = { design, onChange, business };
  const [actions] = useState(() => createActions(latest));
  const { styles } = design;
  const builder = useMemo(
    () => ({
      ...actions,
      editable,
      renderOptions: { look: lookOf(styles), address: business?.address, isDraft: editable },
    }),
    [actions, editable, styles, business],
  );
  return (
    <BuilderContext value={builder}>
      <div data-builder>
        <SettingsCard
          design={design}
          onChange={onChange}
          editable={editable}
          sender={sender}
          businessName={business?.name}
        />
        <div className="relative flex min-h-[calc(100cqh-var(--builder-top))] border-line border-t">
          <aside aria-label="Blocks" className="w-50 shrink-0 border-line border-r max-xl:w-14">
            <div className={PANE}>
              <Palette onAdd={actions.add} />
            </div>
          </aside>
          <Workbench design={design} onChange={onChange} />
        </div>
      </div>
      <DragPreview />
    </BuilderContext>
  );
}

/** Shows the canvas, and beside it the settings of the selected block or of the whole email. */
function Workbench({ design, onChange }: Pick<EmailBuilderProps, "design" | "onChange">) {
  const blocks = blocksOf(design.blocks);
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
            <GlobalStyles styles={design.styles} onChange={onChange} />
          )}
        </div>
      </aside>
    </>
  );
}

interface Latest extends Pick<EmailBuilderProps, "design" | "onChange"> {
  business?: FooterBusiness;
}

function createActions(latest: RefObject<Latest>) {
  const view = newView();
  const blocks = () => blocksOf(latest.current.design.blocks);
  const editBlocks: Builder["editBlocks"] = (edit) =>
    latest.current.onChange((design) => ({ ...design, blocks: edit(blocksOf(design.blocks)) }));
  return {
    view,
    blocks,
    editBlocks,
    add(type: BlockType) {
      const block = newBlock(type, latest.current.business);
      editBlocks((old) => {
        const last = old.at(-1);
        const isAboveFooter = last?.type === "footer" && type !== "footer";
        return insertBlock(old, block, isAboveFooter ? last.id : ROOT);
      });
      view.setState({ selected: block.id });
      showBlock(block.id);
    },
    drop() {
      const { dragged, target } = view.getState();
      view.setState({ dragged: null, target: null, pointer: null });
      if (!dragged || !target) return;
      const { id, type } = dragged;
      const moved = id ? findBlock(blocks(), id)?.block : newBlock(type, latest.current.business);
      if (!moved) return;
      editBlocks((old) => withBlockAt(old, moved, target));
      if (!id) view.setState({ selected: moved.id });
    },
  };
}

/** Loads the business for new footers, because the law requires its name and address there. */
function useBusiness(): FooterBusiness | undefined {
  const load = useLoad(async () => {
    const { settings } = await apiClient.invoiceSettings.get();
    return {
      name: settings.business_name?.trim() || null,
      address: oneLineAddress(settings.business_address),
    };
  }, []);
  return load.state === "loaded" ? load.value : undefined;
}

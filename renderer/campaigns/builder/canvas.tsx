/** Shows the email as its readers will see it. */
import { Monitor, Palette as PaletteIcon, Smartphone } from "lucide-react";
import {
  type CSSProperties,
  type ReactNode,
  type Ref,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import type { Block } from "../../../domain/email-design/design.ts";
import { blockHtml } from "../../../domain/email-design/html/email.ts";
import { everyBlock, ROOT } from "../../../domain/email-design/tree.ts";
import { IconButton } from "../../ui/button.tsx";
import { SegmentedControl } from "../../ui/choice.tsx";
import { classes } from "../../ui/classes.ts";
import { BlockFrame } from "./block-frame.tsx";
import { DropLine } from "./drop-line.tsx";
import { RenderedHtml } from "./rendered-html.tsx";
import { useBuilder, useView } from "./view.ts";

const PHONE_WIDTH = 375;
/** In windows below this width, the preview starts with the phone. */
const NARROW_WINDOW = 768;
const MAX_WIDTH = 720;
/** The visible background around the email. */
const MARGIN = 16;

const MODES = [
  { value: "desktop", label: "Desktop", icon: Monitor },
  { value: "mobile", label: "Mobile", icon: Smartphone },
] as const;

interface CanvasProps {
  blocks: readonly Block[];
  /** Shows the global styles in windows that have no room for them beside the email. */
  onStyles: () => void;
}

export function Canvas({ blocks, onStyles }: CanvasProps) {
  const { renderOptions, view } = useBuilder();
  const { look } = renderOptions;
  const [mode, setMode] = useState<"desktop" | "mobile">(
    // On a phone, a wide email would be scaled down so far that nobody could read it.
    window.innerWidth < NARROW_WINDOW ? "mobile" : "desktop",
  );
  const width = mode === "mobile" ? PHONE_WIDTH : Math.min(look.width, MAX_WIDTH);
  const [pane, scale] = useScale(width + 2 * MARGIN);
  return (
    <section aria-label="Preview" className="min-w-0 flex-1 bg-desk px-10 pb-10 max-lg:px-4">
      <header className="sticky top-(--builder-top) z-30 -mx-10 flex h-11 items-center justify-between gap-2 bg-desk px-10 max-lg:-mx-4 max-lg:px-4">
        <h2 className="font-semibold max-md:sr-only">Preview</h2>
        <span className="ml-auto flex gap-2">
          <SegmentedControl
            aria-label="Width of the preview"
            small
            value={mode}
            onChange={setMode}
            options={MODES}
          />
          <IconButton
            icon={PaletteIcon}
            label="Global styles"
            bordered
            size={28}
            onClick={onStyles}
            className="lg:hidden"
          />
        </span>
      </header>
      <div ref={pane}>
        <div
          className="mx-auto rounded-lg"
          style={
            {
              width: width + 2 * MARGIN,
              padding: MARGIN,
              backgroundColor: look.backdrop,
              zoom: scale,
              "--scale": scale,
            } as CSSProperties
          }
        >
          <div
            onPointerOver={({ target }) => {
              const frame = (target as Element).closest<HTMLElement>("[data-block]");
              view.setState({ hovered: frame?.dataset.block ?? null });
            }}
            onPointerLeave={() => view.setState({ hovered: null })}
            data-drop-zone={ROOT}
            style={{ fontFamily: look.font }}
            className="min-h-100 bg-white text-[16px] text-black leading-normal"
          >
            <Root isEmpty={blocks.length === 0}>
              {blocks.map((block) => (
                <BlockFrame key={block.id} block={block} width={look.width} />
              ))}
            </Root>
            <AddedFooter blocks={blocks} />
          </div>
        </div>
      </div>
    </section>
  );
}

/** Returns a scale below 1 if there is too little room, so that the email keeps its proportions. */
function useScale(needed: number): [Ref<HTMLDivElement>, number] {
  const pane = useRef<HTMLDivElement>(null);
  const [room, setRoom] = useState(needed);
  useLayoutEffect(() => {
    if (!pane.current) return;
    const observer = new ResizeObserver(([entry]) => entry && setRoom(entry.contentRect.width));
    observer.observe(pane.current);
    setRoom(pane.current.clientWidth);
    return () => observer.disconnect();
  }, []);
  return [pane, Math.min(room / needed, 1)];
}

function Root({ isEmpty, children }: { isEmpty: boolean; children: ReactNode }) {
  const isTarget = useView(({ target }) => target === ROOT);
  return (
    <div
      className={classes(
        "relative",
        isEmpty &&
          "flex min-h-100 items-center justify-center p-6 text-center font-sans text-[#544C45] text-body",
        isEmpty && isTarget && "bg-accent-soft outline-1 outline-accent outline-dashed",
      )}
    >
      {isEmpty ? "Click a block in the palette to start. Drag to reorder later." : children}
      {!isEmpty && isTarget && <DropLine atEnd />}
    </div>
  );
}

/** Shows the footer that is added to emails without one, because every email needs a link to unsubscribe. */
function AddedFooter({ blocks }: { blocks: readonly Block[] }) {
  const { renderOptions: drawing } = useBuilder();
  const isNeeded = blocks.length > 0 && ![...everyBlock(blocks)].some(isFooter);
  if (!isNeeded) return null;
  const html = blockHtml({ type: "footer", props: {} }, { ...drawing, width: drawing.look.width });
  return (
    <div title="Added to every letter without a footer of its own">
      <RenderedHtml html={html} />
    </div>
  );
}

const isFooter = ({ type }: Block) => type === "footer";

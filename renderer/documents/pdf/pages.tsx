/** Shows all pages of a PDF below each other, as wide as their column. Only pages near the visible part are drawn. */
import {
  type MouseEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import type { PdfPageSize } from "../../../domain/api/documents.ts";
import { classes } from "../../ui/classes.ts";
import { useNearness } from "../../ui/use-nearness.ts";
import { type OpenPdf, openPdf, pdfErrorText } from "./open.ts";

/** `x` and `y` are fractions of the page, from its top left corner. */
export interface Spot {
  page: number;
  x: number;
  y: number;
}

interface PdfPagesProps {
  /** Null while the file loads. */
  data: Uint8Array | null;
  /**
   * The sizes of the pages, if they are known before the PDF is opened. They keep the layout still until the pages are
   * drawn.
   */
  sizes?: readonly PdfPageSize[];
  overlay?: (page: number) => ReactNode;
  /** Called for a click on a page, but not on its overlay. */
  onPress?: (spot: Spot) => void;
}

export function PdfPages({ data, sizes = [], overlay, onPress }: PdfPagesProps) {
  const { pdf, problem } = usePdf(data);
  const pages = problem ? [] : (pdf?.pages ?? sizes);
  const column = useRef<HTMLDivElement>(null);
  const width = useWidth(column);
  return (
    <div ref={column} className="mx-auto flex w-full max-w-205 flex-col gap-6">
      {pages.length === 0 && (
        <p
          role={problem ? "alert" : undefined}
          className={classes("py-20 text-center", problem ? "text-danger" : "text-muted")}
        >
          {problem ?? "Loading the document…"}
        </p>
      )}
      {pages.map((size, at) => (
        <PdfPage
          key={at}
          pdf={pdf}
          index={at}
          pageCount={pages.length}
          size={size}
          width={width}
          onPress={onPress}
        >
          {overlay?.(at)}
        </PdfPage>
      ))}
    </div>
  );
}

function usePdf(data: Uint8Array | null): { pdf: OpenPdf | null; problem: string | null } {
  const [shown, setShown] = useState<{ of: Uint8Array; pdf?: OpenPdf; problem?: string }>();
  useEffect(() => {
    if (!data) return;
    let isWanted = true;
    const { opened, close } = openPdf(data);
    opened.then(
      (pdf) => isWanted && setShown({ of: data, pdf }),
      (failure) => isWanted && setShown({ of: data, problem: pdfErrorText(failure) }),
    );
    return () => {
      isWanted = false;
      close();
    };
  }, [data]);
  const present = shown?.of === data ? shown : undefined;
  return { pdf: present?.pdf ?? null, problem: present?.problem ?? null };
}

interface PdfPageProps {
  /** Null while the file is opened. */
  pdf: OpenPdf | null;
  index: number;
  pageCount: number;
  size: PdfPageSize;
  /** In CSS pixels. */
  width: number;
  onPress: PdfPagesProps["onPress"];
  children: ReactNode;
}

const NEAR_PX = 1_200;
const MAX_PIXEL_RATIO = 2;

function PdfPage({ pdf, index, pageCount, size, width, onPress, children }: PdfPageProps) {
  const { ref, isNear } = useNearness<HTMLDivElement>({ within: NEAR_PX, leaves: true });
  const picture = useRef<HTMLDivElement>(null);
  const [problem, setProblem] = useState<string | null>(null);

  useEffect(() => {
    if (!pdf || !isNear || width === 0) return;
    const unneeded = new AbortController();
    const pixels = width * Math.min(devicePixelRatio, MAX_PIXEL_RATIO);
    pdf.draw(index, pixels, unneeded.signal).then(
      (canvas) => {
        if (unneeded.signal.aborted) return;
        canvas.className = "size-full";
        // Until now the former picture was shown, stretched to the new width.
        picture.current?.replaceChildren(canvas);
        setProblem(null);
      },
      (failure) => {
        if (!unneeded.signal.aborted) setProblem(pdfErrorText(failure));
      },
    );
    return () => unneeded.abort();
  }, [pdf, index, width, isNear]);
  useEffect(() => {
    // A hundred drawn pages would take more than a gigabyte.
    if (!isNear) picture.current?.replaceChildren();
  }, [isNear]);

  function press({ currentTarget, clientX, clientY }: MouseEvent) {
    const { left, top, width, height } = currentTarget.getBoundingClientRect();
    onPress?.({ page: index, x: (clientX - left) / width, y: (clientY - top) / height });
  }

  return (
    <div ref={ref} className="relative">
      <div
        data-page={index}
        // Paper is white, also in the dark theme.
        data-theme="light"
        style={{ aspectRatio: `${size.width} / ${size.height}` }}
        className="@container relative w-full bg-white text-ink outline outline-edge"
      >
        {!pdf && (
          <p className="absolute inset-x-0 top-20 animate-late text-center text-muted">
            Loading the document…
          </p>
        )}
        <div ref={picture} className="absolute inset-0" />
        {problem && <p className="absolute inset-x-0 top-10 text-center text-danger">{problem}</p>}
        {/* biome-ignore lint/a11y/noStaticElementInteractions: keys place fields too, by the tools */}
        {/* biome-ignore lint/a11y/useKeyWithClickEvents: as above */}
        <div onClick={press} className="absolute inset-0" />
        {children}
      </div>
      <p className="absolute top-full right-0 pt-1 text-muted text-small">
        Page {index + 1} of {pageCount}
      </p>
    </div>
  );
}

function useWidth(element: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    if (!element.current) return;
    const observer = new ResizeObserver(([entry]) => setWidth(entry?.contentRect.width ?? 0));
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [element]);
  return width;
}

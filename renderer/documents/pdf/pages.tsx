/** All pages of a PDF, one under the other, as wide as their column. Only those near to what is in sight are drawn. */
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
import { type OpenPdf, openPdf, whyNotShown } from "./open.ts";

/** Fractions of a page, from its top left corner. */
export interface Spot {
  page: number;
  x: number;
  y: number;
}

interface PdfPagesProps {
  /** Null while it is on its way. */
  data: Uint8Array | null;
  /** Where they are known beforehand, the pages stand at their places until they are drawn. */
  sizes?: readonly PdfPageSize[];
  /** What lies over a page. */
  overlay?: (page: number) => ReactNode;
  /** A press beside all that lies there. */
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
          at={at}
          of={pages.length}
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
      (failure) => isWanted && setShown({ of: data, problem: whyNotShown(failure) }),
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
  /** Null while it is being opened. */
  pdf: OpenPdf | null;
  at: number;
  of: number;
  size: PdfPageSize;
  /** In pixels of the window. */
  width: number;
  onPress: PdfPagesProps["onPress"];
  children: ReactNode;
}

const NEAR = 1_200;
const SHARPEST = 2;

function PdfPage({ pdf, at, of, size, width, onPress, children }: PdfPageProps) {
  const { ref, isNear } = useNearness<HTMLDivElement>({ within: NEAR, leaves: true });
  const picture = useRef<HTMLDivElement>(null);
  const [problem, setProblem] = useState<string | null>(null);

  useEffect(() => {
    if (!pdf || !isNear || width === 0) return;
    const unneeded = new AbortController();
    const pixels = width * Math.min(devicePixelRatio, SHARPEST);
    pdf.draw(at, pixels, unneeded.signal).then(
      (canvas) => {
        if (unneeded.signal.aborted) return;
        canvas.className = "size-full";
        // Until now the former one stood there, stretched.
        picture.current?.replaceChildren(canvas);
        setProblem(null);
      },
      (failure) => {
        if (!unneeded.signal.aborted) setProblem(whyNotShown(failure));
      },
    );
    return () => unneeded.abort();
  }, [pdf, at, width, isNear]);
  useEffect(() => {
    // A hundred drawn pages would take more than a gigabyte.
    if (!isNear) picture.current?.replaceChildren();
  }, [isNear]);

  function press({ currentTarget, clientX, clientY }: MouseEvent) {
    const { left, top, width, height } = currentTarget.getBoundingClientRect();
    onPress?.({ page: at, x: (clientX - left) / width, y: (clientY - top) / height });
  }

  return (
    <div ref={ref} className="relative">
      <div
        data-page={at}
        // Paper is white, also at night.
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
        Page {at + 1} of {of}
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

/** Prints only the paper, without the frame and the buttons of the window. */
import { useEffect, useState } from "react";
import { createPortal, flushSync } from "react-dom";
import type { Paper } from "../../../domain/paper.ts";
import { PaperContent } from "./paper-content.tsx";
import "./printed.css";

interface PrintedProps {
  paper: Paper;
  addressed: string;
  logo: string | null;
}

export function Printed({ paper, addressed, logo }: PrintedProps) {
  const [isPrinting, setPrinting] = useState(false);
  useEffect(() => {
    const begin = () => flushSync(() => setPrinting(true));
    const end = () => setPrinting(false);
    addEventListener("beforeprint", begin);
    addEventListener("afterprint", end);
    return () => {
      removeEventListener("beforeprint", begin);
      removeEventListener("afterprint", end);
    };
  }, []);
  useEffect(() => {
    // Load the logo now, because it has to be there when the print begins.
    if (logo) new Image().src = logo;
  }, [logo]);
  if (!isPrinting) return null;
  const { shop, kind, number, mark } = paper;
  return createPortal(
    <div data-printed data-theme="light" className="bg-sheet text-body text-ink">
      <header className="mb-8 flex items-start justify-between gap-6">
        <div>
          {logo && <img src={logo} alt="" className="mb-3 max-h-14 max-w-55 object-contain" />}
          <div className="text-lead">{shop.name}</div>
          <div className="whitespace-pre-line text-second">{shop.contact.join("\n")}</div>
        </div>
        <h1 className="text-title">
          {kind} {number} {mark && <span className="font-normal text-muted">{mark}</span>}
        </h1>
      </header>
      <PaperContent paper={paper} addressed={addressed} />
    </div>,
    document.body,
  );
}

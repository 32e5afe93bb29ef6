/** The frame around an invoice or a quote on its page. */
import { type ComponentProps, type ReactNode, useEffect } from "react";
import { Link } from "react-router";
import type { Invoice } from "../../../domain/api/billing/invoices.ts";
import type { Quote } from "../../../domain/api/billing/quotes.ts";
import type { Paper } from "../../../domain/paper.ts";
import { RecordAbsent } from "../../records/page/absent.tsx";
import { BackLink } from "../../records/page/back-link.tsx";
import { PaperHead } from "../../records/page/paper-head.tsx";
import { formatDateText } from "../../ui/dates.ts";
import { Band } from "../../ui/page.tsx";
import { Desk, Paper as Sheet } from "../../ui/paper.tsx";
import { type DocumentKind, listOf } from "../kinds.ts";
import { pageOf } from "../panels/customer.ts";
import { PaperContent } from "./paper-content.tsx";
import { Printed } from "./printed.tsx";

interface DocumentFrameProps {
  noun: DocumentKind;
  document: Invoice | Quote;
  status: ReactNode;
  about: string[];
  actions: ReactNode;
  bands: ReactNode;
  problem: string | null;
  paper: Paper;
  addressed: string;
  isLate?: boolean;
  side: ReactNode;
}

export function DocumentFrame(props: DocumentFrameProps) {
  const { noun, document: shown, status, about, actions, bands, problem, ...content } = props;
  const { paper, addressed, isLate, side } = content;
  const { number, sent_at, business } = shown;
  useWindowTitle(number);
  const more = [sent_at && `sent ${formatDateText(sent_at, "yyyy-MM-dd")}`, ...about];
  return (
    <div data-fills-sheet className="flex h-full min-h-0 flex-col">
      <PaperHead
        back={listOf(noun)}
        title={
          <>
            <h1 className="text-title">{number ?? `Draft ${noun}`}</h1>
            {status}
          </>
        }
        facts={
          <>
            <CustomerName of={shown} />
            {more.filter(Boolean).map((fact) => ` · ${fact}`)}
          </>
        }
        actions={actions}
      />
      {bands}
      {problem && <Band tone="danger">{problem}</Band>}
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        <Desk side={side}>
          <Sheet>
            <PaperContent paper={paper} addressed={addressed} isLate={isLate} />
          </Sheet>
        </Desk>
      </div>
      <Printed paper={paper} addressed={addressed} logo={business.logo_url} />
    </div>
  );
}

/** Sets the title of the window, because browsers name printed and saved pages after it. */
function useWindowTitle(title: string | null): void {
  useEffect(() => {
    if (!title) return;
    const before = document.title;
    document.title = title;
    return () => {
      document.title = before;
    };
  }, [title]);
}

function CustomerName({ of }: { of: Invoice | Quote }) {
  const { customer_name } = of;
  const page = pageOf(of);
  if (!page || !customer_name) return customer_name || "No customer";
  return (
    <Link to={page} className="hover:underline">
      {customer_name}
    </Link>
  );
}

interface DocumentAbsentProps extends Pick<ComponentProps<typeof RecordAbsent>, "load"> {
  noun: DocumentKind;
}

/** Shown while the document loads, or if it doesn't exist. */
export const DocumentAbsent = ({ noun, load }: DocumentAbsentProps) => (
  <div data-fills-sheet className="flex h-full flex-col">
    <header className="px-(--content-inset) py-4">
      <BackLink {...listOf(noun)} />
    </header>
    <RecordAbsent load={load} noun={noun} list={{ to: `/${noun}s`, name: `${noun}s` }} />
  </div>
);

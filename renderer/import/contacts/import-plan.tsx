import { Plus, RefreshCw, Tag } from "lucide-react";
import type { ReactNode } from "react";
import { classes } from "../../ui/classes.ts";
import { countOf } from "../../ui/counts.ts";
import { FieldGrid } from "../../ui/form.tsx";
import type { IconType } from "../../ui/icon.tsx";
import { NeutralChip } from "./extra-tags-input.tsx";

interface ImportPlanProps {
  maxNew: number;
  mappedColumns: number;
  tag: string;
}

export function ImportPlan({ maxNew, mappedColumns, tag }: ImportPlanProps) {
  return (
    <FieldGrid className="border-line border-t pt-3 text-second text-small">
      <section>
        <h4 className="mb-2 font-semibold text-body text-ink">What we'll do</h4>
        <ul className="flex flex-col gap-2">
          <ImportPlanLine icon={Plus} accent>
            Up to <strong className="text-ink">{maxNew.toLocaleString()}</strong> new{" "}
            {maxNew === 1 ? "contact" : "contacts"} will be created.
          </ImportPlanLine>
          <ImportPlanLine icon={RefreshCw}>
            Existing contacts (matched by email) will be{" "}
            <strong className="text-ink">updated</strong>, not duplicated.
          </ImportPlanLine>
          <ImportPlanLine icon={Tag}>
            All imported rows get tagged with <NeutralChip name={tag} />.
          </ImportPlanLine>
        </ul>
      </section>
      <section>
        <h4 className="mb-2 font-semibold text-body text-ink">Heads up</h4>
        <ul className="flex flex-col gap-2">
          <ImportHeadsUpLine>
            Rows with no first name and no email are named by their phone number; rows with no name,
            email or phone are skipped.
          </ImportHeadsUpLine>
          <ImportHeadsUpLine>Phone numbers will be normalized to E.164 format.</ImportHeadsUpLine>
          <ImportHeadsUpLine>
            {countOf(mappedColumns, "column")} mapped — others will be ignored.
          </ImportHeadsUpLine>
        </ul>
      </section>
    </FieldGrid>
  );
}

function ImportPlanLine(props: { icon: IconType; accent?: boolean; children: ReactNode }) {
  const { icon: Icon, accent, children } = props;
  return (
    <li className="flex gap-2.5">
      <Icon size={13} className={classes("mt-0.5", accent ? "text-accent-ink" : "text-second")} />
      <span className="min-w-0">{children}</span>
    </li>
  );
}

function ImportHeadsUpLine({ children }: { children: ReactNode }) {
  return (
    <li className="flex gap-3">
      <span aria-hidden="true" className="mt-1.25 ml-1 size-1.5 shrink-0 rounded-full bg-warning" />
      <span className="min-w-0">{children}</span>
    </li>
  );
}

/** The webhooks of one direction, with what stands there until there are any. */
import type { ReactNode } from "react";
import { FailureLine } from "../../ui/failure-line.tsx";
import { FormNotice } from "../../ui/form.tsx";
import type { Load } from "../../ui/use-load.ts";
import { FoldList } from "../fold-row.tsx";

interface WebhookListProps<Webhook> {
  label: string;
  load: Load<readonly Webhook[]>;
  none: { title: string; hint: string };
  children: (webhook: Webhook) => ReactNode;
}

export function WebhookList<Webhook>({ label, load, none, children }: WebhookListProps<Webhook>) {
  if (load.state === "loading") return <p className="text-muted">Loading…</p>;
  if (load.state === "failed") {
    return (
      <FormNotice tone="danger">
        <FailureLine onRetry={load.reload} className="">
          {load.error}
        </FailureLine>
      </FormNotice>
    );
  }
  if (load.value.length === 0) {
    return (
      <div className="rounded-lg border border-edge border-dashed px-4 py-6 text-center">
        <p className="font-semibold">{none.title}</p>
        <p className="text-second">{none.hint}</p>
      </div>
    );
  }
  return <FoldList label={label}>{load.value.map(children)}</FoldList>;
}

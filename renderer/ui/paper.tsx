/**
 * Shows documents as their receivers see them, with cards beside them:
 *
 *   <Desk side={<SideCard title="Payments">…</SideCard>}>
 *     <Paper>…</Paper>
 *   </Desk>
 */
import type { ReactNode } from "react";
import { classes } from "./classes.ts";

interface DeskProps {
  /** Cards, below the papers in a narrow window. */
  side?: ReactNode;
  /** Above the papers in a narrow window. Use it where papers may be long. */
  sideFirst?: boolean;
  children: ReactNode;
}

export const Desk = ({ side, sideFirst, children }: DeskProps) => (
  <div className="flex flex-1 justify-center gap-6 bg-desk px-(--content-inset) py-5 max-lg:flex-col max-lg:justify-start">
    <div className="flex w-full min-w-0 max-w-179 flex-col gap-6 max-lg:max-w-none">{children}</div>
    {side && (
      <aside
        className={classes(
          "flex w-80 shrink-0 flex-col gap-4 max-lg:w-full",
          sideFirst && "max-lg:order-first",
        )}
      >
        {side}
      </aside>
    )}
  </div>
);

export const Paper = ({ children }: { children: ReactNode }) => (
  <article className="rounded-lg border border-edge bg-sheet p-10 max-md:p-5">{children}</article>
);

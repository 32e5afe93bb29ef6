/** A small square in the colour of the kind. */
import type { TaskKind } from "../../domain/api/tasks.ts";
import { KIND_COLOURS } from "./kinds.ts";

export const KindDot = ({ kind }: { kind: TaskKind }) => (
  <span
    aria-hidden="true"
    style={{ background: KIND_COLOURS[kind] }}
    className="size-2 shrink-0 rounded-[2px]"
  />
);

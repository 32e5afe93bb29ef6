import type { ReactNode } from "react";
import { classes } from "../../ui/classes.ts";

const LOOK_CLASSES = {
  news: "items-center gap-2 bg-pressed py-1.5",
  warning: "items-center gap-3 border-line border-b bg-warning/8 py-1.5",
  danger: "items-start gap-3 border-line border-b bg-danger/8 py-2",
};

export const Banner = ({
  look,
  children,
}: {
  look: keyof typeof LOOK_CLASSES;
  children: ReactNode;
}) => (
  <div
    role={look === "danger" ? "alert" : "status"}
    className={classes("flex shrink-0 px-(--content-inset)", LOOK_CLASSES[look])}
  >
    {children}
  </div>
);

import { Fragment, type ReactNode } from "react";

/** Joins the parts with middle dots. Leaves out empty ones. */
export const joined = (parts: ReactNode[]): ReactNode =>
  parts.filter(Boolean).map((part, i) => (
    <Fragment key={i}>
      {i > 0 && " · "}
      {part}
    </Fragment>
  ));

import { Fragment, type ReactNode } from "react";

/** Leaves out empty parts. */
export const withDots = (parts: ReactNode[]): ReactNode =>
  parts.filter(Boolean).map((part, i) => (
    <Fragment key={i}>
      {i > 0 && " · "}
      {part}
    </Fragment>
  ));

import { Fragment, type ReactNode } from "react";

/** The parts that there are, with a middle dot between them. */
export const joined = (parts: ReactNode[]): ReactNode =>
  parts.filter(Boolean).map((part, i) => (
    <Fragment key={i}>
      {i > 0 && " · "}
      {part}
    </Fragment>
  ));

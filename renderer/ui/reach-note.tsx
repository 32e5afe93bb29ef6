/** Warns that links work only on this computer or network while the service has no public address. */
import { Globe } from "lucide-react";
import type { Reach } from "../../domain/api/calendar.ts";
import { HelpLink } from "./help.tsx";
import { Callout } from "./page.tsx";

interface ReachNoteProps {
  reach: Reach;
  /** Such as "These links work". */
  what: string;
  /** Who should open the links, such as "customers". */
  others?: string;
}

/** As in "It opens … only", for links that not everybody can open. */
export const reachWords = (reach: Reach): string =>
  reach === "this computer" ? "on this computer" : "in this network";

export const ReachNote = ({ reach, what, others }: ReachNoteProps) =>
  reach === "everybody" ? null : (
    <Callout
      icon={Globe}
      title={`${what} ${reachWords(reach)} only`}
      body={<ReachAdvice reach={reach} others={others} />}
    />
  );

export const ReachAdvice = ({ reach, others = "others" }: Omit<ReachNoteProps, "what">) =>
  reach === "this computer" ? (
    <>
      For links that {others} can open, Halvery has to run on a machine with a public address.{" "}
      <HelpLink article="desktop-app">How that works</HelpLink>
    </>
  ) : (
    `For links that ${others} can open, whoever runs your Halvery service gives it a public address.`
  );

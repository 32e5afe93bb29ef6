/** Tells that addresses of the service don't open everywhere, as long as it has no public one. */
import { Globe } from "lucide-react";
import type { Reach } from "../../domain/api/calendar.ts";
import { HelpLink } from "./help.tsx";
import { Callout } from "./page.tsx";

interface ReachNoteProps {
  reach: Reach;
  /** Such as "These links work". */
  what: string;
  /** Whom they are for. */
  others?: string;
}

/** As in "It opens … only", for what doesn't open to everybody. */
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

/** What has to be done about it. */
export const ReachAdvice = ({ reach, others = "others" }: Omit<ReachNoteProps, "what">) =>
  reach === "this computer" ? (
    <>
      For links that {others} can open, Halvery has to run on a machine with a public address.{" "}
      <HelpLink article="desktop-app">How that works</HelpLink>
    </>
  ) : (
    `For links that ${others} can open, whoever runs your Halvery service gives it a public address.`
  );

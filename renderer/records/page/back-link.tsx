/** The link back to the list, above a page's title. */
import { ArrowLeft } from "lucide-react";
import { Link } from "react-router";
import { useWayBack } from "./way-back.ts";

interface BackLinkProps {
  to: string;
  label: string;
  /** The name of the current page. */
  here?: string;
}

export function BackLink({ to, label, here }: BackLinkProps) {
  const { link } = useWayBack(to);
  return (
    <nav aria-label="Back" className="flex items-center gap-2 text-second text-small">
      <Link {...link} className="flex shrink-0 items-center gap-2 font-medium text-ink">
        <ArrowLeft size={14} />
        {label}
      </Link>
      {here && (
        <>
          <span aria-hidden="true">/</span>
          <span className="truncate">{here}</span>
        </>
      )}
    </nav>
  );
}

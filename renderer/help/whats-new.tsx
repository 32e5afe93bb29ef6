import { ExternalLink as ExternalLinkIcon } from "lucide-react";
import { apiClient } from "../api/client.ts";
import { buttonClass } from "../ui/button.tsx";
import { ExternalLink } from "../ui/external-link.tsx";
import { PageHeader } from "../ui/page.tsx";
import { useLoad } from "../ui/use-load.ts";

export function WhatsNewPage() {
  const contact = useLoad(() => apiClient.bug.contact(), []);
  const site = contact.state === "loaded" ? contact.value.site : null;
  return (
    <>
      <PageHeader title="What's New" sub="Recent updates and improvements to Halvery." />
      {site && (
        <>
          <p className="mt-5 text-second">
            Every change to Halvery is listed on the website, newest first. When a new version is
            ready, a banner at the top of the window tells you.
          </p>
          <ExternalLink
            href={new URL("/changelog", site).href}
            className={`${buttonClass("accent")} mt-4 no-underline!`}
          >
            See what's new
            <ExternalLinkIcon size={14} />
          </ExternalLink>
        </>
      )}
      {contact.state !== "loading" && !site && (
        <p className="mt-5 text-second">
          This copy of Halvery belongs to no website that would list its changes.
        </p>
      )}
    </>
  );
}

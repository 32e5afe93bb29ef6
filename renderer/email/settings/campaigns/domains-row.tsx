import type { SendingDomains } from "../../../../domain/api/campaigns/sending.ts";
import { Button } from "../../../ui/button.tsx";
import { SettingRow } from "../../../ui/page.tsx";
import type { Load } from "../../../ui/use-load.ts";

interface DomainsRowProps {
  domains: Load<SendingDomains>;
  defaultDomain: string | null;
}

export function DomainsRow({ domains, defaultDomain }: DomainsRowProps) {
  const isLoaded = domains.state === "loaded";
  const list = isLoaded ? domains.value.domains : [];
  const isBusy = domains.state === "loading" || (isLoaded && domains.refreshing);
  return (
    <SettingRow
      label="Sending domains"
      hint="Add or verify domains in Resend → Domains; they show up here and in the campaign From picker on their own. Any verified one can be a campaign's From address, and each can carry its own daily limit below."
    >
      <ul className="min-w-0 flex-1">
        {list.map(({ name, verified, status }) => (
          <li key={name} className="flex flex-wrap gap-x-2 leading-6">
            <span className="font-medium">{name}</span>
            <span className={verified ? "text-success" : "text-warning"}>
              {verified ? "verified" : status || "pending"}
            </span>
            {name.toLowerCase() === defaultDomain?.toLowerCase() && (
              <span className="text-muted">· default</span>
            )}
          </li>
        ))}
        {isLoaded && list.length === 0 && (
          <li className="text-muted">No domains on this Resend account yet.</li>
        )}
      </ul>
      <Button size="sm" disabled={isBusy} onClick={domains.reload}>
        {isBusy ? "Refreshing…" : "Refresh"}
      </Button>
    </SettingRow>
  );
}

/** Shows the other person of a call. */
import type { ReactNode } from "react";
import { CallerAvatar } from "../../records/calls/caller-avatar.tsx";
import type { Party } from "../../stores/phone.ts";
import { formatPhone } from "../../ui/phone.ts";

export const partyName = ({ contactName, remoteNumber }: Party): string =>
  contactName || formatPhone(remoteNumber) || "Unknown caller";

export const PartyAvatar = ({ party, size }: { party: Party; size: number }) => (
  <CallerAvatar size={size} name={party.contactName} contactId={party.contactId} />
);

export const PartyHead = ({ party, state }: { party: Party; state: ReactNode }) => (
  <div className="flex items-center gap-3.5">
    <PartyAvatar party={party} size={56} />
    <div className="min-w-0">
      <div className="text-small">{state}</div>
      <div className="truncate text-heading leading-6">{partyName(party)}</div>
      {party.contactName && (
        <div className="truncate text-second">{formatPhone(party.remoteNumber)}</div>
      )}
    </div>
  </div>
);

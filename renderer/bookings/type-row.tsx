import { CalendarPlus, Code, Copy, ExternalLink, Pencil, Trash2 } from "lucide-react";
import { toast } from "sonner";
import type { BookingSite, MeetingType } from "../../domain/api/calendar.ts";
import { hoursDiffer, zoneInWords } from "../../domain/zones.ts";
import { shopZone } from "../api/whole-days.ts";
import { Badge } from "../records/page-states.tsx";
import { IconButton } from "../ui/button.tsx";
import { Switch } from "../ui/choice.tsx";
import { classes } from "../ui/classes.ts";
import { copyToClipboard } from "../ui/clipboard.ts";
import { copyEmbedCode, heightOfBookingPage } from "./embed.ts";
import { bookingPath, publicLink } from "./links.ts";

interface TypeRowProps {
  type: MeetingType;
  site: BookingSite;
  slug: string;
  onPause: (active: boolean) => void;
  onBook: () => void;
  onEdit: () => void;
  onDelete: () => void;
}

export function TypeRow({ type, site, slug, onPause, onBook, onEdit, onDelete }: TypeRowProps) {
  const { name, duration_min, imported_from } = type;
  const { timezone } = type.availability;
  const isActive = type.is_active === 1;
  const link = publicLink(site, slug, type);
  const path = bookingPath(slug, type.slug);

  async function copy() {
    if (!slug) return void toast.error("Set your public slug above first.");
    if (await copyToClipboard(link)) toast.success("Copied to clipboard");
    else toast.error("Could not copy. Select the link and copy it.");
  }

  return (
    <li className="flex flex-wrap items-center gap-x-3 gap-y-1 border-line border-t px-4 py-2.5 first:border-t-0">
      <span title={isActive ? "Pause" : "Resume"} className="flex">
        <Switch checked={isActive} onChange={onPause} label={`${name} can be booked`} small />
      </span>
      <div className="min-w-50 flex-1">
        <div className="flex flex-wrap items-center gap-x-2">
          <span className={classes("font-semibold", !isActive && "text-muted")}>{name}</span>
          <span className="text-muted">{duration_min} min</span>
          {hoursDiffer(timezone, shopZone(), Temporal.Now.instant()) && (
            <Badge tone="warning">Hours in {zoneInWords(timezone, new Date())}</Badge>
          )}
          {!isActive && <Badge tone="neutral">Paused</Badge>}
          {imported_from && (
            <Badge tone="info">From {imported_from}: check it, then turn it on</Badge>
          )}
        </div>
        <div className="font-mono text-muted text-small [overflow-wrap:anywhere]">
          {path.slice(0, -type.slug.length)}
          <strong className="font-semibold text-second">{type.slug}</strong>
        </div>
      </div>
      <div className="-mr-2 flex">
        <IconButton icon={Copy} label="Copy" title="Copy public URL" onClick={copy} />
        {slug && (
          <>
            <IconButton
              icon={Code}
              label="Embed"
              title="Copy code to put this booking page on your own website"
              onClick={() => copyEmbedCode(link, `Book ${name}`, heightOfBookingPage(type))}
            />
            <IconButton
              icon={ExternalLink}
              label="Open booking page"
              onClick={() => window.open(link, "_blank", "noopener,noreferrer")}
            />
          </>
        )}
        <IconButton
          icon={CalendarPlus}
          label="Book for someone"
          title="Book a client in at any time, even outside your hours"
          onClick={onBook}
        />
        <IconButton icon={Pencil} label="Edit" onClick={onEdit} />
        <IconButton icon={Trash2} label="Delete" onClick={onDelete} />
      </div>
    </li>
  );
}

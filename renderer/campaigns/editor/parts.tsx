/** The panels beside the message. If the message needs the full width, buttons in the header open them. */
import { ChevronDown } from "lucide-react";
import type { ReactNode } from "react";
import { buttonClass } from "../../ui/button.tsx";
import { Popover } from "../../ui/menu.tsx";
import type { RecipientKey } from "../stats/filters.ts";
import { StatsPart } from "../stats/stats.tsx";
import { Actions } from "./actions.tsx";
import { AudiencePart, useReach } from "./audience/part.tsx";
import { SendPart } from "./send/part.tsx";
import { TestPart } from "./send/test.tsx";
import type { CampaignSender } from "./sender.ts";
import { useEditor } from "./use-editor.ts";

interface PartsProps {
  sender: CampaignSender | null;
  onFigure: (key: RecipientKey) => void;
}

export function PartColumn({ sender, onFigure }: PartsProps) {
  return (
    <aside className="flex w-75 shrink-0 flex-col gap-4 pb-6">
      <AudiencePart reach={useReach()} />
      <TestPart />
      <SendPart sender={sender} />
      <Figures onFigure={onFigure} />
      <Actions />
    </aside>
  );
}

export function PartButtons({ sender, onFigure }: PartsProps) {
  const reach = useReach();
  const count = reach.state === "loaded" ? reach.value.count.toLocaleString() : "";
  return (
    <>
      <PartButton label="Audience" note={count}>
        <AudiencePart reach={reach} />
      </PartButton>
      <PartButton label="Test send">
        <TestPart />
      </PartButton>
      <PartButton label="Send" isPrimary>
        <SendPart sender={sender} />
        <Figures onFigure={onFigure} />
        <div className="border-line border-t px-4 py-3">
          <Actions />
        </div>
      </PartButton>
    </>
  );
}

function Figures({ onFigure }: Pick<PartsProps, "onFigure">) {
  const { campaign, polls } = useEditor();
  if (campaign.totals.recipients === 0) return null;
  return <StatsPart campaign={campaign} polls={polls} onChoose={onFigure} />;
}

interface PartButtonProps {
  label: string;
  note?: string;
  isPrimary?: boolean;
  children: ReactNode;
}

const PartButton = ({ label, note, isPrimary, children }: PartButtonProps) => (
  <Popover
    label={label}
    align="end"
    width={300}
    // The popover has a border of its own, so the cards in it have none.
    className="p-0! *:border-0! *:bg-transparent!"
    trigger={
      <button type="button" className={buttonClass(isPrimary ? "accent" : "default")}>
        {label}
        {note && <span className="font-normal text-muted">{note}</span>}
        <ChevronDown size={12} className="max-md:hidden" />
      </button>
    }
  >
    {children}
  </Popover>
);

/** Shows, hides and orders the columns of a list. */
import { ArrowDown, ArrowUp, Columns3 } from "lucide-react";
import { useState } from "react";
import { IconButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { Popover } from "../../ui/menu.tsx";
import { StatusPill } from "../../ui/pill.tsx";
import { ToolbarButton } from "./buttons.tsx";
import type { ColumnLayout } from "./column-layout.ts";
import type { ColumnHead } from "./table-header.tsx";

interface ColumnsMenuProps {
  layout: ColumnLayout<ColumnHead>;
  /** The first column, which can't be moved. */
  lockedLabel?: string;
}

export function ColumnsMenu({ layout, lockedLabel = "Name" }: ColumnsMenuProps) {
  const [open, setOpen] = useState(false);
  const { all, visible, hidden, toggle, move } = layout;
  const trigger = (
    <ToolbarButton
      icon={Columns3}
      title="Columns & order"
      active={open}
      count={`${visible.length}/${all.length}`}
    >
      Columns
    </ToolbarButton>
  );
  return (
    <Popover
      trigger={trigger}
      open={open}
      onOpenChange={setOpen}
      align="end"
      width={264}
      label="Columns & order"
    >
      <h2 className="px-2 py-1.5 font-medium text-second text-small">Columns &amp; order</h2>
      <div className="flex h-8 items-center gap-2 px-2 pl-16 text-muted">
        <Checkbox checked disabled onChange={() => {}} label={lockedLabel} className="flex-1" />
        <span className="text-small">Locked</span>
      </div>
      <ul className="max-h-80 overflow-y-auto">
        {all.map(({ key, label, custom }, index) => (
          <li key={key} className="flex h-8 items-center gap-2 rounded-md px-2 hover:bg-fill">
            <span className="flex w-12 shrink-0">
              <IconButton
                icon={ArrowUp}
                label={`Move up ${label}`}
                title="Move up"
                size={22}
                disabled={index === 0}
                onClick={() => move(key, -1)}
              />
              <IconButton
                icon={ArrowDown}
                label={`Move down ${label}`}
                title="Move down"
                size={22}
                disabled={index === all.length - 1}
                onClick={() => move(key, 1)}
              />
            </span>
            <Checkbox
              checked={!hidden.has(key)}
              onChange={() => toggle(key)}
              label={<span className="block truncate">{label}</span>}
              className="min-w-0 flex-1"
            />
            {custom && <StatusPill>FIELD</StatusPill>}
          </li>
        ))}
      </ul>
      <p className="px-2 py-1.5 text-muted text-small">
        Order applies to this list on this device.
      </p>
    </Popover>
  );
}

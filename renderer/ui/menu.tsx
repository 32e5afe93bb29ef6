/** Menus and popovers. They keep away from the window's edges, and close on Escape. */
import { Check, ChevronDown } from "lucide-react";
import { DropdownMenu, Popover as RadixPopover } from "radix-ui";
import { type ReactElement, type ReactNode, useRef } from "react";
import { buttonClass } from "./button.tsx";
import { classes } from "./classes.ts";
import { useConfirmStore } from "./confirm.ts";
import { keepTakenFocus } from "./focus.ts";
import type { IconType } from "./icon.tsx";
import { ColourDot } from "./pill.tsx";

export interface MenuItem {
  label: string;
  icon?: IconType;
  /** A colour in place of the icon. */
  dot?: string;
  danger?: boolean;
  disabled?: boolean;
  /** Makes it a checkbox. */
  checked?: boolean;
  /** Muted words at the end of the row. */
  note?: string;
  /** Draws a line above. */
  apart?: boolean;
  /** Shown above, below a line. */
  heading?: string;
  onClick: () => void;
}

interface MenuProps {
  trigger: ReactElement;
  /** A function is called only when the menu opens. Use it for long menus in every row. */
  items: readonly MenuItem[] | (() => readonly MenuItem[]);
  align?: "start" | "end";
  width?: number;
  /** Pixels. Longer menus scroll, so that they don't cover their own element. */
  height?: number;
}

export const FLOAT_CLASS =
  "layer-float animate-menu rounded-lg bg-float p-1 text-body text-ink shadow-float outline-none";

/** The place of each menu and list beside its button or field. */
export const PLACE = { sideOffset: 4, collisionPadding: 8 };
const ROOM = "var(--radix-dropdown-menu-content-available-height)";

export function Menu({ trigger, items, align = "start", width = 192, height }: MenuProps) {
  return (
    <DropdownMenu.Root>
      <DropdownMenu.Trigger asChild>{trigger}</DropdownMenu.Trigger>
      <MenuPanel items={items} align={align} width={width} height={height} />
    </DropdownMenu.Root>
  );
}

type MenuPanelProps = Omit<MenuProps, "trigger"> & {
  onCloseAutoFocus?: (event: Event) => void;
};

export function MenuPanel({ items, align, width, height, onCloseAutoFocus }: MenuPanelProps) {
  // Called after the menu has closed, so that a dialog it opens can return the focus to the trigger.
  const chosen = useRef<(() => void) | null>(null);
  return (
    <DropdownMenu.Portal>
      <DropdownMenu.Content
        {...PLACE}
        align={align}
        style={{ minWidth: width, maxHeight: height ? `min(${height}px, ${ROOM})` : ROOM }}
        className={classes(FLOAT_CLASS, "overflow-y-auto")}
        onCloseAutoFocus={(event) => {
          (onCloseAutoFocus ?? keepTakenFocus)(event);
          const run = chosen.current;
          chosen.current = null;
          run?.();
        }}
      >
        <Entries
          items={items}
          onChoose={(item) => {
            chosen.current = item.onClick;
          }}
        />
      </DropdownMenu.Content>
    </DropdownMenu.Portal>
  );
}

interface EntriesProps {
  items: MenuProps["items"];
  onChoose: (item: MenuItem) => void;
}

const Entries = ({ items, onChoose }: EntriesProps) =>
  (typeof items === "function" ? items() : items).map((item) => (
    <Entry key={`${item.label} ${item.note ?? ""}`} item={item} onChoose={() => onChoose(item)} />
  ));

function Entry({ item, onChoose }: { item: MenuItem; onChoose: () => void }) {
  const { label, icon: Icon, dot, danger, disabled, checked, note } = item;
  const { heading, apart = heading } = item;
  const ticked = checked !== undefined;
  const role = ticked ? { role: "menuitemcheckbox", "aria-checked": checked } : {};
  return (
    <>
      {apart && <DropdownMenu.Separator className="my-1 h-px bg-line" />}
      {heading && (
        <DropdownMenu.Label className="px-2 py-1 text-muted text-small">
          {heading}
        </DropdownMenu.Label>
      )}
      <DropdownMenu.Item
        {...role}
        disabled={disabled}
        onSelect={onChoose}
        className={classes(MENU_ROW_CLASS, danger && "text-danger")}
      >
        {Icon && <Icon size={13} className={danger ? undefined : "text-muted"} />}
        {dot && <ColourDot color={dot} />}
        <span className="min-w-0 flex-1 truncate">{label}</span>
        {note && <span className="text-muted text-small">{note}</span>}
        {ticked && <Check size={13} className={checked ? undefined : "invisible"} />}
      </DropdownMenu.Item>
    </>
  );
}

export const MENU_ROW_CLASS =
  "flex min-h-8 w-full cursor-pointer select-none items-center gap-2 rounded-md px-2 text-left outline-none hover:bg-fill focus-visible:bg-fill data-highlighted:bg-fill data-disabled:cursor-not-allowed data-disabled:opacity-40";

interface SelectionMenuButtonProps {
  label: string;
  icon?: IconType;
  items: readonly MenuItem[];
}

/** For the bar that appears when rows are selected. */
export function SelectionMenuButton({ label, icon: Icon, items }: SelectionMenuButtonProps) {
  const trigger = (
    <button type="button" className={buttonClass("default", "sm")}>
      {Icon && <Icon size={14} />}
      {label}
      <ChevronDown size={12} />
    </button>
  );
  return <Menu trigger={trigger} items={items} align="end" />;
}

interface PopoverProps {
  trigger: ReactElement;
  children: ReactNode;
  align?: "start" | "end";
  width?: number;
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  /** Its accessible name. */
  label?: string;
  className?: string;
}

export function Popover(props: PopoverProps) {
  const { trigger, children, align = "start", width, open, onOpenChange, label } = props;
  return (
    <RadixPopover.Root open={open} onOpenChange={onOpenChange}>
      <RadixPopover.Trigger asChild>{trigger}</RadixPopover.Trigger>
      <RadixPopover.Portal>
        <RadixPopover.Content
          {...PLACE}
          align={align}
          aria-label={label}
          style={{ width }}
          onCloseAutoFocus={keepTakenFocus}
          onInteractOutside={stayOpenForQuestion}
          className={classes(
            FLOAT_CLASS,
            "max-h-(--radix-popover-content-available-height) max-w-[calc(100vw-16px)] overflow-y-auto",
            props.className,
          )}
        >
          {children}
        </RadixPopover.Content>
      </RadixPopover.Portal>
    </RadixPopover.Root>
  );
}

/** The user may cancel a question, and then finds everything in the popover as it was. */
function stayOpenForQuestion(event: Event): void {
  if (useConfirmStore.getState().pending) event.preventDefault();
}

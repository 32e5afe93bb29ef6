import { Popover as RadixPopover } from "radix-ui";
import {
  type FocusEvent,
  type KeyboardEvent,
  type ReactElement,
  type ReactNode,
  useRef,
} from "react";
import { classes } from "./classes.ts";
import { FLOAT_CLASS, PLACE } from "./menu.tsx";

interface SuggestionsProps {
  open: boolean;
  onClose: () => void;
  /** Called when the focus moves elsewhere in the page. */
  onLeave?: () => void;
  /** The text field. It keeps the focus. */
  field: ReactElement;
  children: ReactNode;
  label: string;
}

/**
 * A list of buttons below a text field. The arrow keys move between field and list. Escape returns to the field first,
 * and then closes the list.
 */
export function Suggestions(props: SuggestionsProps) {
  const { open, onClose, onLeave, field, children, label } = props;
  const anchor = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLDivElement>(null);
  const focusField = () => anchor.current?.querySelector("input")?.focus();

  function moveByArrows(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const entries = [...(list.current?.querySelectorAll("button") ?? [])];
    if (!step || entries.length === 0) return;
    event.preventDefault();
    const at = entries.indexOf(document.activeElement as HTMLButtonElement) + step;
    if (at < 0) focusField();
    else entries[Math.min(at, entries.length - 1)]?.focus();
  }

  function onBlur({ target, relatedTarget: next }: FocusEvent) {
    const isElsewhere = [anchor, list].every(({ current }) => !current?.contains(next as Node));
    // In another window, `activeElement` stays the same. That doesn't count as leaving.
    if (isElsewhere && document.activeElement !== target) onLeave?.();
  }

  return (
    <RadixPopover.Root open={open} onOpenChange={(to) => !to && onClose()}>
      <RadixPopover.Anchor asChild>
        {/* biome-ignore lint/a11y/noStaticElementInteractions: only handles events of the field inside */}
        <div ref={anchor} onKeyDown={moveByArrows} onBlur={onBlur}>
          {field}
        </div>
      </RadixPopover.Anchor>
      <RadixPopover.Portal>
        <RadixPopover.Content
          {...PLACE}
          ref={list}
          align="start"
          aria-label={label}
          onKeyDown={moveByArrows}
          onBlur={onBlur}
          // The chosen entry may vanish, and the focus with it.
          onClick={focusField}
          onOpenAutoFocus={(event) => event.preventDefault()}
          onCloseAutoFocus={(event) => event.preventDefault()}
          onEscapeKeyDown={(event) => {
            if (!list.current?.contains(document.activeElement)) return;
            event.preventDefault();
            focusField();
          }}
          onInteractOutside={(event) => {
            if (anchor.current?.contains(event.target as Node)) event.preventDefault();
          }}
          className={classes(
            FLOAT_CLASS,
            "max-h-[min(320px,var(--radix-popover-content-available-height))] w-(--radix-popover-trigger-width) overflow-y-auto",
          )}
        >
          {children}
        </RadixPopover.Content>
      </RadixPopover.Portal>
    </RadixPopover.Root>
  );
}

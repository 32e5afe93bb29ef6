/**
 * A text field with a list of matches below it. The focus stays in the field: the arrow keys mark an entry, and Enter
 * chooses it.
 *
 *   <Combobox value={text} onText={setText} find={() => matching(items, text)} onPick={choose} />
 */
import { Popover } from "radix-ui";
import {
  type ComponentProps,
  type ComponentType,
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useId,
  useRef,
  useState,
} from "react";
import { classes } from "./classes.ts";
import { TextInput } from "./input.tsx";
import { FLOAT_CLASS } from "./menu.tsx";
import { useFirstChoice } from "./use-first-choice.ts";

export interface ComboboxOption {
  id: string;
  label: string;
  /** Small text below the label. */
  detail?: string | null;
}

interface ComboboxProps<Option> extends Omit<ComponentProps<"input">, "value" | "onChange"> {
  value: string;
  onText: (text: string) => void;
  /** Called only while the list is open, and for the entry that Enter waits for. */
  find: () => readonly Option[];
  onPick: (option: Option) => void;
  /** Any text is valid, so Enter chooses an entry only if the arrow keys have marked it. */
  allowsOther?: boolean;
  /** The entries still match an older text, so Enter waits for the new ones. */
  isWaiting?: boolean;
  /** Shown when nothing matches. Without it the list is closed then. */
  none?: ReactNode;
  /** Pixels, if the field is too narrow for its list. */
  listWidth?: number;
  /** In place of `TextInput`. */
  Field?: ComponentType<ComponentProps<"input">>;
}

export function Combobox<Option extends ComboboxOption>(props: ComboboxProps<Option>) {
  const { onText, find, onPick, allowsOther, isWaiting = false, none, listWidth, ...rest } = props;
  const { Field = TextInput, ...input } = rest;
  const field = useRef<HTMLInputElement>(null);
  const listId = useId();
  const [open, setOpen] = useState(false);
  const [marked, setMarked] = useState(UNMARKED);
  const options = open ? find() : [];
  // If the text has to be one of the entries, the first one is marked from the start.
  const markedIndex = Math.min(marked.at ?? (allowsOther ? -1 : 0), options.length - 1);
  const isShown = open && (options.length > 0 || Boolean(none));
  /** False when the page itself puts the focus here as it opens. The list would cover the page. */
  const isMounted = useRef(false);
  useEffect(() => {
    isMounted.current = true;
  }, []);

  function setShown(isOpen: boolean) {
    setOpen(isOpen);
    setMarked(UNMARKED);
  }
  function pick(option: Option) {
    onPick(option);
    setShown(false);
  }
  const chooseFirst = useFirstChoice(isWaiting, () => {
    // The user may have left the field already, which closes the list.
    const [first] = find();
    if (first) pick(first);
  });

  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    props.onKeyDown?.(event);
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      event.preventDefault();
      if (!open) return step > 0 ? setShown(true) : undefined;
      setMarked({
        at: Math.max(0, Math.min(markedIndex + step, options.length - 1)),
        byKeys: true,
      });
    }
    const option = options[markedIndex];
    if (event.key !== "Enter") return;
    if (open && isWaiting && !marked.byKeys) {
      event.preventDefault();
      chooseFirst(true);
    } else if (option && (marked.byKeys || !allowsOther)) {
      event.preventDefault();
      pick(option);
    }
  }

  return (
    <>
      <Field
        autoComplete="off"
        {...input}
        ref={field}
        role="combobox"
        aria-expanded={isShown}
        aria-controls={isShown ? listId : undefined}
        aria-activedescendant={isShown && markedIndex >= 0 ? `${listId} ${markedIndex}` : undefined}
        onChange={({ target }) => {
          onText(target.value);
          chooseFirst(false);
          setShown(true);
        }}
        onFocus={(event) => {
          props.onFocus?.(event);
          if (!props.value && isMounted.current) setShown(true);
        }}
        onClick={() => setShown(true)}
        onBlur={(event) => {
          props.onBlur?.(event);
          setShown(false);
        }}
        onKeyDown={onKeyDown}
      />
      {isShown && (
        <Popover.Root open onOpenChange={setShown}>
          <Popover.Anchor virtualRef={field as { current: HTMLInputElement }} />
          <Popover.Portal>
            <Popover.Content
              id={listId}
              role="listbox"
              aria-label={none && options.length === 0 ? "Nothing found" : "Matches"}
              align="start"
              sideOffset={4}
              collisionPadding={8}
              onOpenAutoFocus={(event) => event.preventDefault()}
              onCloseAutoFocus={(event) => event.preventDefault()}
              onInteractOutside={(event) => event.preventDefault()}
              // Keeps the focus in the field.
              onMouseDown={(event) => event.preventDefault()}
              style={{ width: listWidth }}
              className={classes(
                FLOAT_CLASS,
                "max-h-[min(320px,var(--radix-popover-content-available-height))] overflow-y-auto",
                !listWidth && "w-(--radix-popover-trigger-width)",
              )}
            >
              {options.length === 0 && <p className="px-2.5 py-2 text-muted">{none}</p>}
              {options.map((option, index) => (
                <Entry
                  key={option.id}
                  id={`${listId} ${index}`}
                  option={option}
                  isMarked={index === markedIndex}
                  onMark={() => setMarked({ at: index, byKeys: false })}
                  onPick={() => pick(option)}
                />
              ))}
            </Popover.Content>
          </Popover.Portal>
        </Popover.Root>
      )}
    </>
  );
}

/** `byKeys` is false for an entry that is only under the mouse. Enter doesn't choose that one. */
const UNMARKED = { at: null as number | null, byKeys: false };

interface EntryProps {
  id: string;
  option: ComboboxOption;
  isMarked: boolean;
  onMark: () => void;
  onPick: () => void;
}

const Entry = ({ id, option, isMarked, onMark, onPick }: EntryProps) => (
  // biome-ignore lint/a11y/useFocusableInteractive: the field keeps the focus, and names the marked entry
  // biome-ignore lint/a11y/useKeyWithClickEvents: the field handles the keys
  <div
    id={id}
    role="option"
    aria-selected={isMarked}
    ref={isMarked ? (row) => row?.scrollIntoView({ block: "nearest" }) : undefined}
    onMouseMove={isMarked ? undefined : onMark}
    onClick={onPick}
    className={classes(
      "flex cursor-pointer select-none flex-col justify-center rounded-md px-2.5",
      option.detail ? "min-h-11" : "min-h-8",
      isMarked && "bg-fill",
    )}
  >
    <span className="truncate font-medium">{option.label}</span>
    {option.detail && <span className="truncate text-muted text-small">{option.detail}</span>}
  </div>
);

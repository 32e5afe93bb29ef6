/**
 * A field with a list under it that narrows while one types. The focus stays in the field; the arrow keys mark an entry
 * and Enter takes it. Whoever uses it finds the entries:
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

export interface ComboboxOption {
  id: string;
  label: string;
  /** In small letters under it. */
  detail?: string | null;
}

interface ComboboxProps<Option> extends Omit<ComponentProps<"input">, "value" | "onChange"> {
  value: string;
  onText: (text: string) => void;
  /** Asked only while the list is open. */
  find: () => readonly Option[];
  onPick: (option: Option) => void;
  /** What is typed may stand as it is, so Enter takes only what the arrow keys have marked. */
  allowsOther?: boolean;
  /** The entries belong to what was typed a moment ago: Enter waits for the present ones. */
  isWaiting?: boolean;
  /** In place of an empty list; without it there is none. */
  none?: ReactNode;
  /** Where the field is too narrow for its list. */
  listWidth?: number;
  /** The look of the field. */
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
  // Where only an entry will do, Enter takes the first at once.
  const at = Math.min(marked.at ?? (allowsOther ? -1 : 0), options.length - 1);
  const isShown = open && (options.length > 0 || Boolean(none));
  /** A page that begins in this field isn't covered at once by what could be chosen. */
  const isThere = useRef(false);
  useEffect(() => {
    isThere.current = true;
  }, []);

  function show(isOpen: boolean) {
    setOpen(isOpen);
    setMarked(UNMARKED);
  }
  function pick(option: Option) {
    onPick(option);
    show(false);
  }
  const [takesFirst, setTakesFirst] = useState(false);
  useEffect(() => {
    if (!takesFirst || isWaiting) return;
    setTakesFirst(false);
    if (options[0]) pick(options[0]);
  }, [takesFirst, isWaiting]);

  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    props.onKeyDown?.(event);
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      event.preventDefault();
      if (!open) return step > 0 ? show(true) : undefined;
      setMarked({ at: Math.max(0, Math.min(at + step, options.length - 1)), byKeys: true });
    }
    const option = options[at];
    if (event.key !== "Enter") return;
    if (open && isWaiting && !marked.byKeys) {
      event.preventDefault();
      setTakesFirst(true);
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
        aria-activedescendant={isShown && at >= 0 ? `${listId} ${at}` : undefined}
        onChange={({ target }) => {
          onText(target.value);
          setTakesFirst(false);
          show(true);
        }}
        onFocus={(event) => {
          props.onFocus?.(event);
          if (!props.value && isThere.current) show(true);
        }}
        onClick={() => show(true)}
        onBlur={(event) => {
          props.onBlur?.(event);
          show(false);
        }}
        onKeyDown={onKeyDown}
      />
      {isShown && (
        <Popover.Root open onOpenChange={show}>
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
              // A press must not take the focus from the field.
              onMouseDown={(event) => event.preventDefault()}
              style={{ width: listWidth }}
              className={classes(
                FLOAT_CLASS,
                "max-h-[min(320px,var(--radix-popover-content-available-height))] overflow-y-auto",
                !listWidth && "w-(--radix-popover-trigger-width)",
              )}
            >
              {options.length === 0 && <p className="px-2.5 py-2 text-muted">{none}</p>}
              {options.map((option, place) => (
                <Entry
                  key={option.id}
                  id={`${listId} ${place}`}
                  option={option}
                  isMarked={place === at}
                  onMark={() => setMarked({ at: place, byKeys: false })}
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

/** The pointer, which may just lie there, marks only for itself. */
const UNMARKED = { at: null as number | null, byKeys: false };

interface EntryProps {
  id: string;
  option: ComboboxOption;
  isMarked: boolean;
  onMark: () => void;
  onPick: () => void;
}

const Entry = ({ id, option, isMarked, onMark, onPick }: EntryProps) => (
  // biome-ignore lint/a11y/useFocusableInteractive: the field keeps the focus, and says which one is marked
  // biome-ignore lint/a11y/useKeyWithClickEvents: the field takes the keys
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

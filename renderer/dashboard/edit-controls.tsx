import { LayoutGrid, Plus } from "lucide-react";
import { DropdownMenu } from "radix-ui";
import { useEffect, useRef } from "react";
import { DASHBOARD_WIDGET_KEYS, DASHBOARD_WIDGETS } from "../stores/dashboard-widgets.ts";
import { PrimaryButton, SecondaryButton } from "../ui/button.tsx";
import { keepTakenFocus, takeFocus } from "../ui/focus.ts";
import { FLOAT_CLASS, MENU_ROW_CLASS } from "../ui/menu.tsx";
import { addCard, editButtonId } from "./layout.ts";
import type { LayoutEditor } from "./layout-editor.ts";

export function EditControls({ editor }: { editor: LayoutEditor }) {
  const { editing, busy, loading, edit, cancel, save, reset } = editor;
  // Changing the mode removes the button that has the focus, so the new button takes it.
  const wasEditing = useRef(false);
  useEffect(() => {
    wasEditing.current = editing;
  }, [editing]);
  if (!editing) {
    const ref = wasEditing.current ? takeFocus : undefined;
    return (
      <SecondaryButton ref={ref} icon={LayoutGrid} disabled={loading} onClick={edit}>
        Customize
      </SecondaryButton>
    );
  }
  return (
    <>
      <AddCardMenu editor={editor} />
      <SecondaryButton disabled={busy} onClick={reset}>
        Reset
      </SecondaryButton>
      <SecondaryButton disabled={busy} onClick={cancel}>
        Cancel
      </SecondaryButton>
      <PrimaryButton type="button" loading={busy} onClick={save}>
        Done
      </PrimaryButton>
    </>
  );
}

function AddCardMenu({ editor: { layout, change } }: { editor: LayoutEditor }) {
  const shownKeys = new Set(layout.map(({ key }) => key));
  const addedKey = useRef("");
  const missing = DASHBOARD_WIDGET_KEYS.filter((key) => !shownKeys.has(key));
  return (
    <DropdownMenu.Root>
      <DropdownMenu.Trigger asChild>
        <SecondaryButton ref={takeFocus} icon={Plus}>
          Add a card
        </SecondaryButton>
      </DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          align="end"
          sideOffset={4}
          collisionPadding={8}
          onCloseAutoFocus={(event) => {
            // Focus the new card, because it is at the bottom and may be out of view.
            const card = document.getElementById(editButtonId(addedKey.current));
            if (card) {
              event.preventDefault();
              card.focus();
            } else keepTakenFocus(event);
            addedKey.current = "";
          }}
          className={`${FLOAT_CLASS} max-h-(--radix-dropdown-menu-content-available-height) w-80 overflow-y-auto`}
        >
          {missing.map((key) => (
            <DropdownMenu.Item
              key={key}
              onSelect={() => {
                change(addCard(layout, key));
                addedKey.current = key;
              }}
              className={MENU_ROW_CLASS}
            >
              <span className="py-1.5">
                <span className="block font-medium">{DASHBOARD_WIDGETS[key].label}</span>
                <span className="block text-second text-small">
                  {DASHBOARD_WIDGETS[key].description}
                </span>
              </span>
            </DropdownMenu.Item>
          ))}
          {missing.length === 0 && (
            <p className="px-2 py-3 text-second">
              Every card is already on your dashboard. Remove one with the × in its corner to put it
              back here.
            </p>
          )}
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  );
}

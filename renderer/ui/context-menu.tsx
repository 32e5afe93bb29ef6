/** The menu that a right click opens at the mouse pointer. */
import { DropdownMenu } from "radix-ui";
import { type MouseEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { returnFocus } from "./focus.ts";
import { type MenuItem, MenuPanel } from "./menu.tsx";

interface Opened {
  x: number;
  y: number;
  items: readonly MenuItem[];
}

/** The caller renders `menu` anywhere in its output. Without items the browser's own menu opens. */
export function useContextMenu(): {
  openMenu: (event: MouseEvent, items: readonly MenuItem[]) => void;
  menu: ReactNode;
} {
  const [opened, setOpened] = useState<Opened | null>(null);
  const before = useRef<HTMLElement | null>(null);
  const isOpen = opened !== null;

  useEffect(() => {
    if (!isOpen) return;
    const close = () => setOpened(null);
    window.addEventListener("scroll", close, true);
    window.addEventListener("resize", close);
    return () => {
      window.removeEventListener("scroll", close, true);
      window.removeEventListener("resize", close);
    };
  }, [isOpen]);

  return {
    openMenu(event, items) {
      if (items.length === 0) return;
      event.preventDefault();
      event.stopPropagation();
      before.current = document.activeElement as HTMLElement | null;
      setOpened({ x: event.clientX, y: event.clientY, items });
    },
    menu: (
      <DropdownMenu.Root
        // A new key for each position, so that a second right click opens the menu there.
        key={opened ? `${opened.x}:${opened.y}` : ""}
        modal={false}
        open={isOpen}
        onOpenChange={(open) => !open && setOpened(null)}
      >
        <DropdownMenu.Trigger
          tabIndex={-1}
          aria-hidden="true"
          style={{ position: "fixed", left: opened?.x ?? 0, top: (opened?.y ?? 0) - 4 }}
          className="pointer-events-none size-0"
        />
        <MenuPanel
          items={opened?.items ?? []}
          width={208}
          onCloseAutoFocus={(event) => {
            event.preventDefault();
            returnFocus(before.current);
          }}
        />
      </DropdownMenu.Root>
    ),
  };
}

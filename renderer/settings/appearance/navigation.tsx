import { ArrowDown, ArrowUp, RotateCcw } from "lucide-react";
import type { NavLayout } from "../../../domain/api/settings.ts";
import { type NavItem, navItems } from "../../stores/nav-items.ts";
import { useNavLayout, useNavLayoutStore } from "../../stores/nav-layout.ts";
import { IconButton, SecondaryButton } from "../../ui/button.tsx";
import { Switch } from "../../ui/choice.tsx";
import type { IconType } from "../../ui/icon.tsx";
import { NavTile } from "../../ui/nav-tile.tsx";
import { SettingsSection } from "../../ui/page.tsx";

type List = keyof NavLayout;
type Swap = (list: List, a: string, b: string) => void;

export function NavigationLayoutEditor() {
  const layout = useNavLayout();
  const { custom, save, reset } = useNavLayoutStore();
  const items = navItems();
  const itemsOf = (list: List) =>
    layout[list].flatMap((key) => items.find((item) => item.key === key) ?? []);
  const [main, more] = [itemsOf("main"), itemsOf("more")];

  const swap: Swap = (list, a, b) => {
    const keys = layout[list].map((key) => (key === a ? b : key === b ? a : key));
    void save({ ...layout, [list]: keys });
  };

  function toggle(key: string, toMain: boolean) {
    // Keep at least one page in the main list.
    if (!toMain && main.length === 1) return;
    const without = (keys: string[]) => keys.filter((listed) => listed !== key);
    const changed = { main: without(layout.main), more: without(layout.more) };
    changed[toMain ? "main" : "more"].push(key);
    void save(changed);
  }

  return (
    <SettingsSection
      title="Navigation"
      sub="Pages in the main list are always in the sidebar; the rest sit behind one “More” row. Saved to your account, so it is the same on every device."
      note={
        custom && (
          <SecondaryButton icon={RotateCcw} size="sm" onClick={reset}>
            Reset to default
          </SecondaryButton>
        )
      }
    >
      <NavigationList title="Main list" list="main" items={main} {...{ swap, toggle }} />
      <NavigationList title="Behind More" list="more" items={more} {...{ swap, toggle }} />
    </SettingsSection>
  );
}

interface NavigationListProps {
  title: string;
  list: List;
  items: readonly NavItem[];
  swap: Swap;
  toggle: (key: string, toMain: boolean) => void;
}

const NavigationList = ({ title, list, items, swap, toggle }: NavigationListProps) => (
  <section aria-label={title} className="mt-4">
    <h3 className="mb-2 font-medium text-second text-small">{title}</h3>
    <ul className="rounded-lg border border-line">
      {items.length === 0 && <li className="px-4 py-3 text-muted">Nothing here.</li>}
      {items.map(({ key, label, icon, tile }, index) => {
        const arrow = (direction: string, icon: IconType, neighbour?: NavItem) => (
          <IconButton
            icon={icon}
            size={28}
            label={`Move ${label} ${direction}`}
            disabled={!neighbour}
            onClick={() => neighbour && swap(list, key, neighbour.key)}
          />
        );
        return (
          <li
            key={key}
            className="flex h-11 items-center gap-3 border-line border-t px-4 first:border-t-0"
          >
            <NavTile icon={icon} tile={tile} active />
            <span className="min-w-0 flex-1 truncate font-medium">{label}</span>
            <span className="flex">
              {arrow("up", ArrowUp, items[index - 1])}
              {arrow("down", ArrowDown, items[index + 1])}
            </span>
            <span aria-hidden="true" className="text-second text-small max-md:hidden">
              Main list
            </span>
            <Switch
              small
              label={`Main list: ${label}`}
              checked={list === "main"}
              onChange={(on) => toggle(key, on)}
            />
          </li>
        );
      })}
    </ul>
  </section>
);

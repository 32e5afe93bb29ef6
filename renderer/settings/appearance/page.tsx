import { Moon, Sun } from "lucide-react";
import { useAppearanceStore } from "../../stores/appearance.ts";
import type { Radius, Theme } from "../../theme/accents.ts";
import { SegmentedControl } from "../../ui/choice.tsx";
import { PageHeader, SettingRow, SettingsSection } from "../../ui/page.tsx";
import { shortcut } from "../../ui/shortcut.ts";
import { AccentSwatches } from "./accent-swatches.tsx";
import { NavigationLayoutEditor } from "./navigation.tsx";

export function AppearanceSettings() {
  const { theme, setTheme, radius, setRadius } = useAppearanceStore();
  return (
    <>
      <PageHeader
        title="Appearance"
        sub="Theme, accent and corner radius. Twelve curated accent colors; brick stays the default."
      />
      <SettingsSection className="mt-6!">
        <SettingRow
          label="Theme"
          hint={`Bound to ${shortcut("\\")} if you want to flip it quickly.`}
        >
          <SegmentedControl<Theme>
            aria-label="Theme"
            value={theme}
            onChange={setTheme}
            options={[
              { value: "light", label: "Light", icon: Sun },
              { value: "dark", label: "Dark", icon: Moon },
            ]}
          />
        </SettingRow>
        <SettingRow
          label="Accent color"
          hint="One color for the entire app. Swatches show the color you'll actually see in the current theme."
        >
          <AccentSwatches />
        </SettingRow>
        <SettingRow
          label="Corner radius"
          hint="Sharper feels more like software. Rounder feels gentler."
        >
          <SegmentedControl<Radius>
            aria-label="Corner radius"
            value={radius}
            onChange={setRadius}
            options={[
              { value: "sharp", label: "Sharp" },
              { value: "regular", label: "Regular" },
              { value: "rounded", label: "Rounded" },
            ]}
          />
        </SettingRow>
      </SettingsSection>
      <NavigationLayoutEditor />
    </>
  );
}

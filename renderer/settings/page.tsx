import { useLocation } from "react-router";
import { useAppStore } from "../stores/app.ts";
import { type SettingsSection, settingsSections } from "../stores/settings-sections.ts";
import { classes } from "../ui/classes.ts";
import { SettingsList } from "./list.tsx";

export function SettingsPage() {
  const isAdmin = useAppStore((state) => state.isAdmin);
  const { pathname } = useLocation();
  const section = sectionOf(pathname, isAdmin);
  const Section = section?.Section;
  return (
    <div data-fills-sheet className="flex h-full">
      <SettingsList active={section?.within ?? section?.id} isAdmin={isAdmin} />
      <div className="min-w-0 flex-1 overflow-y-auto">
        <div className={classes("px-10 py-5 max-lg:px-4", !section?.wide && "max-w-200")}>
          {Section && <Section />}
        </div>
      </div>
    </div>
  );
}

/** Returns the overview if the route names no section. */
function sectionOf(path: string, isAdmin: boolean): SettingsSection | undefined {
  const id = path.replace(/^\/settings\/?/, "");
  const sections = settingsSections().filter(({ adminOnly }) => isAdmin || !adminOnly);
  return sections.find((section) => section.id === id) ?? sections[0];
}

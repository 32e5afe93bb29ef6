import { ArrowRight, LayoutDashboard } from "lucide-react";
import { useNavigate } from "react-router";
import { DASHBOARD_WIDGET_KEYS, DASHBOARD_WIDGETS } from "../../stores/dashboard-widgets.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { IconTile } from "../../ui/icon.tsx";
import { SettingsSection } from "../../ui/page.tsx";

export function DashboardCardsInfo() {
  const navigate = useNavigate();
  return (
    <SettingsSection
      title="Dashboard"
      sub="Choose which cards appear, drag them where you want them, and resize them. Your arrangement follows you to every computer."
    >
      <div className="flex gap-4 rounded-lg border border-line p-4 max-md:flex-col">
        <IconTile icon={LayoutDashboard} size={36} colour="purple" />
        <div className="min-w-0 flex-1">
          <h3 className="font-semibold">Arrange it on the dashboard</h3>
          <p className="mt-0.5 mb-3 text-second">
            Open the dashboard and press <strong className="text-ink">Customize</strong>. Drag a
            card to move it, drag its bottom-right corner to resize it, and add or remove cards from
            there. Nothing is saved until you press Done, so you can try an arrangement and back out
            of it.
          </p>
          <PrimaryButton type="button" onClick={() => navigate("/")}>
            Open the dashboard <ArrowRight size={14} />
          </PrimaryButton>
        </div>
      </div>
      <h3 className="mt-6 mb-2 font-medium text-second text-small">Cards you can add</h3>
      <ul className="rounded-lg border border-line">
        {DASHBOARD_WIDGET_KEYS.map((key) => (
          <li key={key} className="border-line border-t px-6 py-2 first:border-t-0">
            <div className="font-medium">{DASHBOARD_WIDGETS[key].label}</div>
            <div className="text-muted text-small">{DASHBOARD_WIDGETS[key].description}</div>
          </li>
        ))}
      </ul>
      <p className="mt-3 text-muted text-small">
        On a phone every card is full width and they stack in the order you arranged them, so sizes
        and columns only apply on a larger screen.
      </p>
    </SettingsSection>
  );
}

import { Calendar, List } from "lucide-react";
import { useSearchParams } from "react-router";
import { SetupBar } from "../dashboard/index.ts";
import { SegmentedControl } from "../ui/choice.tsx";

type TasksView = "calendar" | "list";

/** Reads the view from the address, and keeps the other parameters. "Back" skips the switch. */
export function useTasksView(): [TasksView, (view: TasksView) => void] {
  const [search, setSearch] = useSearchParams();
  const show = (view: TasksView) =>
    setSearch(
      (old) => {
        const next = new URLSearchParams(old);
        if (view === "list") next.set("view", view);
        else next.delete("view");
        return next;
      },
      { replace: true },
    );
  return [search.get("view") === "list" ? "list" : "calendar", show];
}

const name = (text: string) => <span className="max-lg:sr-only">{text}</span>;

export function CalendarViewSwitch() {
  const [view, show] = useTasksView();
  return (
    <SegmentedControl
      aria-label="View"
      value={view}
      onChange={show}
      options={[
        { value: "calendar", label: name("Calendar"), icon: Calendar },
        { value: "list", label: name("Agenda"), icon: List },
      ]}
    />
  );
}

const COPY = {
  calendar: {
    title: "Connect Google Calendar to see your events here and put your meetings on it.",
    cta: "Connect calendar",
  },
};

export const CalendarSetupBanner = () => (
  <SetupBar needs={["calendar"]} dismissKey="tasks-calendar" copy={COPY} />
);

/** The calendar as a grid, or as a list where the address asks for it. */
import { AgendaPage } from "./agenda/page.tsx";
import { CalendarPage } from "./page.tsx";
import { useTasksView } from "./view-switch.tsx";

export function TasksRoute() {
  const [view] = useTasksView();
  return view === "calendar" ? <CalendarPage /> : <AgendaPage />;
}

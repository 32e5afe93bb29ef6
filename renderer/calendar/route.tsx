/** Shows the agenda for the address `?view=list`, otherwise the calendar. */
import { AgendaPage } from "./agenda/page.tsx";
import { CalendarPage } from "./page.tsx";
import { useTasksView } from "./view-switch.tsx";

export function TasksRoute() {
  const [view] = useTasksView();
  return view === "calendar" ? <CalendarPage /> : <AgendaPage />;
}

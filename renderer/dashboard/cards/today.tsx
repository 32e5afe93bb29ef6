import { format } from "date-fns";
import { Calendar, CircleCheck } from "lucide-react";
import type { ReactNode } from "react";
import { classes } from "../../ui/classes.ts";
import { overdueCount } from "../day.ts";
import { WidgetCard, WidgetEmpty } from "../widget-card.tsx";
import type { CardProps } from "./home.ts";
import { AppointmentRow, TaskRows } from "./task-rows.tsx";

export function TodayCard({ home }: CardProps) {
  const { overdue, dueToday, appointments, dueTasks } = home.day;
  return (
    <WidgetCard
      title="Today"
      note={format(new Date(), "EEEE")}
      icon={Calendar}
      tile="amber"
      seeAll={{ to: "/tasks", label: "Open calendar" }}
      loading={home.loading}
    >
      {overdue.length + dueToday.length > 0 ? (
        <ul>
          {appointments.map((task) => (
            <AppointmentRow key={task.id} task={task} />
          ))}
          <TaskRows tasks={overdue} indent overdue onToggle={home.toggleTaskDone} />
          <TaskRows tasks={dueTasks} indent onToggle={home.toggleTaskDone} />
        </ul>
      ) : (
        <WidgetEmpty
          failure={home.hasFailed("tasks") && "Couldn't load today's tasks."}
          icon={Calendar}
          title="A clear day."
          hint="Nothing booked and nothing due."
        />
      )}
    </WidgetCard>
  );
}

export function TasksCard({ home }: CardProps) {
  const { overdue, dueToday } = home.day;
  const overdueLeft = home.remaining.overdue.length;
  return (
    <WidgetCard
      title="Today's tasks"
      note={
        home.loading ? undefined : (
          <>
            {(overdueLeft + home.remaining.dueToday.length).toLocaleString()}
            {overdueLeft > 0 && (
              <span className="ml-3 text-danger">{overdueCount(overdueLeft)}</span>
            )}
          </>
        )
      }
      icon={CircleCheck}
      tile="amber"
      seeAll={{ to: "/tasks", label: "Open Calendar" }}
      loading={home.loading}
    >
      {overdue.length > 0 && (
        <>
          <TaskGroupHeading danger>Overdue</TaskGroupHeading>
          <ul>
            <TaskRows tasks={overdue} overdue onToggle={home.toggleTaskDone} />
          </ul>
        </>
      )}
      {overdue.length > 0 && dueToday.length > 0 && <TaskGroupHeading>Today</TaskGroupHeading>}
      <ul>
        <TaskRows tasks={dueToday} onToggle={home.toggleTaskDone} />
      </ul>
      {overdue.length + dueToday.length === 0 && (
        <WidgetEmpty
          failure={home.hasFailed("tasks") && "Couldn't load today's tasks."}
          icon={CircleCheck}
          title="Inbox zero, as it should be."
          hint="No tasks due. Nice."
        />
      )}
    </WidgetCard>
  );
}

function TaskGroupHeading({ danger, children }: { danger?: boolean; children: ReactNode }) {
  return (
    <h3
      className={classes(
        "pt-2 pb-1 font-medium text-small",
        danger ? "text-danger" : "text-second",
      )}
    >
      {children}
    </h3>
  );
}

/*
 * Shows the schedules by which a source is updated, or offers to set one up if it has none. The
 * section and the separate offer ask the same two questions, which tasks exist and whether the
 * source can be scheduled, and share one button that opens the dialog.
 */
import { CalendarClock } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { Button, type ButtonProps } from "../primitives/button.tsx";
import { Section } from "../primitives/section.tsx";
import { ScheduleDialog } from "../settings/schedules/schedule-dialog.tsx";
import { nameTask } from "../settings/schedules/scheduled-source.ts";
import { TaskRow } from "../settings/schedules/task-row.tsx";
import { useTasksOf } from "../settings/schedules/use-tasks-of.ts";
import { scheduleSource, useCanBeScheduled } from "./scheduling.ts";
import { isFollowing } from "./source-abilities.ts";

/** When the source is brought up to date by itself. Nothing for one that can't be. */
export function SourceSchedule({ datastore }: { datastore: UiDatastore }) {
  // Both hooks come before the first return, since React needs them called in the same order at
  // each render.
  const tasks = useTasksOf(datastore);
  const canBeScheduled = useCanBeScheduled(datastore);
  // No list is not the same as an empty one: as long as there is none, nothing is offered.
  if (!tasks) return null;
  if (tasks.length === 0) {
    const offer = (
      <Section title="Schedule">
        <p className="mb-3 text-text-secondary">
          Kestrune can update this source by itself, with what is{" "}
          {isFollowing(datastore) ? "new, changed or deleted there" : "new or changed"}.
        </p>
        <ScheduleButton datastore={datastore} />
      </Section>
    );
    // False draws nothing. Whether the source can be scheduled matters just for the offer, as
    // tasks that exist are listed in any case.
    return canBeScheduled && offer;
  }
  return (
    <Section title="Schedule">
      {tasks.map((task) => (
        <TaskRow key={task.id} task={task} name={nameTask(task, datastore)} />
      ))}
    </Section>
  );
}

/** For a source that can be brought up to date by itself and isn't yet. */
export function ScheduleOffer({ datastore, ...button }: { datastore: UiDatastore } & ButtonProps): ReactNode {
  const tasks = useTasksOf(datastore);
  const canBeScheduled = useCanBeScheduled(datastore);
  // A missing list has no length, so the comparison fails and nothing is drawn.
  return tasks?.length === 0 && canBeScheduled ? <ScheduleButton {...button} datastore={datastore} /> : null;
}

/**
 * The given properties are spread first, so a caller can style the button but not replace its icon
 * or what a click does.
 */
function ScheduleButton({ datastore, ...button }: { datastore: UiDatastore } & ButtonProps) {
  // The dialog is mounted only while open, so it begins afresh each time.
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Button {...button} icon={CalendarClock} onClick={() => setOpen(true)}>
        Keep up to date
      </Button>
      {isOpen && (
        <ScheduleDialog
          title={`When should “${datastore.name}” be updated?`}
          description={`${isFollowing(datastore) ? "What you delete there leaves the vault, too. " : ""}Updates happen while Kestrune is open, which makes up for those that it has missed.`}
          submitLabel="Keep up to date"
          failure="The schedule could not be set up."
          onSave={(cronExpression) => scheduleSource(datastore, cronExpression)}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  );
}

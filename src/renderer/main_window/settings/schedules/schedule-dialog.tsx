/*
 * Lets the user pick a rhythm, a time and days, and hands the result on as a cron expression. The
 * expression it is given is parsed once into form values by toTimes; each edit changes those
 * values, and toSchedule turns them back into a schedule on every render. While that yields
 * nothing, the form is not ready to be submitted. Saving writes the schedule as cron, waits for
 * onSave and then closes.
 */
import { type ReactNode, useState } from "react";
import { CheckboxField } from "../../primitives/checkbox.tsx";
import { Labelled, TextField } from "../../primitives/field.tsx";
import { FormDialog } from "../../primitives/form-dialog.tsx";
import { Select } from "../../primitives/select.tsx";
import { parseSchedule, type Schedule, toCronExpression, weekdayName } from "./schedule.ts";

/**
 * Except for "hour", these values are also the names that Schedule uses in its field every, which
 * lets toTimes take them over unchanged.
 */
const RHYTHMS = [
  { value: "hour", label: "Every hour" },
  { value: "day", label: "Every day" },
  { value: "week", label: "On some days of the week" },
  { value: "month", label: "Once a month" },
] as const;

type Rhythm = (typeof RHYTHMS)[number]["value"];

/**
 * Weekday numbers as in Schedule, where Sunday is 0; only the order of display starts with Monday.
 */
const FROM_MONDAY = [1, 2, 3, 4, 5, 6, 0];
/** Every month has them. */
const DAYS_OF_MONTH = Array.from({ length: 28 }, (_, index) => String(index + 1));

/** What the form holds, whichever rhythm is chosen. */
interface Times {
  readonly rhythm: Rhythm;
  /** "03:30". */
  readonly time: string;
  /**
   * Kept in ascending order from Sunday, 0. The plain sort compares as text, which is right for
   * single digits.
   */
  readonly weekdays: readonly number[];
  /**
   * Text, since the select works with text values. A day beyond 28 from an existing schedule, such
   * as 31, is added to the options so that it can still be shown and kept.
   */
  readonly day: string;
}

interface ScheduleDialogProps {
  readonly title: string;
  readonly description?: ReactNode;
  readonly submitLabel: string;
  /** What failed: "The time could not be changed." */
  readonly failure: string;
  /** The times until now. */
  readonly cronExpression?: string;
  /** Proposed where there is none: "03:30". */
  readonly time?: string;
  /**
   * A rejection leaves the dialog open, as onClose is called only after this has resolved.
   */
  readonly onSave: (cronExpression: string) => Promise<unknown>;
  readonly onClose: () => void;
}

/** Asks when something is to come round. */
export function ScheduleDialog({
  cronExpression = "",
  time: proposed = "03:00",
  onSave,
  onClose,
  ...dialog
}: ScheduleDialogProps) {
  // Read on the first render only; a cronExpression that changes while the dialog is open does not
  // overwrite what the user has entered.
  const [times, setTimes] = useState(() => toTimes(parseSchedule(cronExpression), proposed));
  // Merges into the current values, so fields that the chosen rhythm hides keep what was entered
  // and are there again when the user switches back.
  const change = (part: Partial<Times>) => setTimes((current) => ({ ...current, ...part }));
  const { rhythm, time, weekdays, day } = times;
  const schedule = toSchedule(times);
  const save = async () => {
    // The assertion relies on isReady, which is false as long as there is no schedule.
    await onSave(toCronExpression(schedule!));
    onClose();
  };
  return (
    <FormDialog {...dialog} values={times} isReady={schedule !== undefined} onSubmit={save} onClose={onClose}>
      <Labelled label="How often">
        {({ id }) => (
          <Select id={id} value={rhythm} options={RHYTHMS} onChange={(rhythm) => change({ rhythm })} />
        )}
      </Labelled>
      {rhythm === "week" && (
        <fieldset className="grid grid-cols-2 gap-2">
          <legend className="mb-2 font-medium">Days</legend>
          {FROM_MONDAY.map((weekday) => (
            <CheckboxField
              key={weekday}
              label={weekdayName(weekday)}
              checked={weekdays.includes(weekday)}
              onChange={(isChosen) =>
                change({
                  weekdays: isChosen
                    ? [...weekdays, weekday].sort()
                    : weekdays.filter((other) => other !== weekday),
                })
              }
            />
          ))}
        </fieldset>
      )}
      {rhythm === "month" && (
        <Labelled label="Day of the month">
          {({ id }) => (
            <Select
              id={id}
              value={day}
              options={[...new Set([...DAYS_OF_MONTH, day])].map((value) => ({ value, label: value }))}
              onChange={(day) => change({ day })}
            />
          )}
        </Labelled>
      )}
      {rhythm !== "hour" && (
        <TextField
          label="Time"
          type="time"
          value={time}
          onChange={(event) => change({ time: event.target.value })}
        />
      )}
    </FormDialog>
  );
}

/**
 * Fills every field, also those the schedule says nothing about, so that switching the rhythm
 * finds sensible values: "30 3 * * 1,4" gives the rhythm "week", "03:30", the days 1 and 4, and
 * day "1" for the month.
 */
function toTimes(schedule: Schedule | undefined, time: string): Times {
  const times: Times = { rhythm: "day", time, weekdays: [1], day: "1" };
  switch (schedule?.every) {
    case "minutes":
    case "hours":
    case "hour":
      return { ...times, rhythm: "hour" };
    case "day":
    case "week":
    case "month":
      return {
        rhythm: schedule.every,
        time: toTime(schedule.hour, schedule.minute),
        weekdays: schedule.every === "week" ? schedule.days : times.weekdays,
        day: schedule.every === "month" ? String(schedule.day) : times.day,
      };
    // An expression that parseSchedule cannot read starts as daily at the proposed time.
    default:
      return times;
  }
}

const toTime = (hour: number, minute: number): string =>
  [hour, minute].map((number) => String(number).padStart(2, "0")).join(":");

/** For what nobody makes up for: at this time of the day the computer is on. */
export function presentTime(): string {
  const now = new Date();
  return toTime(now.getHours(), now.getMinutes());
}

/**
 * Gives undefined while the form is incomplete: without a whole time, or in a week without days.
 */
function toSchedule({ rhythm, time, weekdays, day }: Times): Schedule | undefined {
  if (rhythm === "hour") return { every: "hour", minute: 0 };
  const [hour = Number.NaN, minute = Number.NaN] = time.split(":").map(Number);
  // Text without a colon has no second part, so the minute stays NaN. "03:30" gives the hour 3 and
  // the minute 30.
  if (Number.isNaN(minute)) return undefined;
  if (rhythm === "day") return { every: "day", hour, minute };
  if (rhythm === "month") return { every: "month", day: Number(day), hour, minute };
  return weekdays.length > 0 ? { every: "week", days: weekdays, hour, minute } : undefined;
}

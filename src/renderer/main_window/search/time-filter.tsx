import { Calendar, ChevronDown } from "lucide-react";
import { dayBefore, formatDay } from "../formats/times.ts";
import { Button } from "../primitives/button.tsx";
import { TextField } from "../primitives/field.tsx";
import { Popover } from "../primitives/popover.tsx";
import { changeSearch, type SearchParams, startOfDay } from "./search-route.ts";

const SPANS = [
  ["Past week", 7],
  ["Past month", 30],
  ["Past year", 365],
] as const;

/** Narrows a search to what was written in some days. */
export function TimeFilter({ params }: { params: SearchParams }) {
  const isSet = startOfDay(params.from) !== undefined || startOfDay(params.to) !== undefined;
  return (
    <Popover
      label="Time"
      className="w-72"
      trigger={
        <Button icon={Calendar}>
          {describeTime(params)}
          <ChevronDown aria-hidden className="size-3.5 shrink-0 text-text-tertiary" />
        </Button>
      }
    >
      <div className="flex flex-col gap-3">
        <div className="flex gap-1.5">
          {SPANS.map(([label, days]) => (
            <Button
              key={label}
              size="small"
              className="flex-1"
              onClick={() => changeSearch(params, { from: dayBefore(days), to: undefined })}
            >
              {label}
            </Button>
          ))}
        </div>
        <div className="grid grid-cols-2 gap-2">
          <TextField
            type="date"
            label="From"
            value={params.from ?? ""}
            max={params.to}
            onChange={(event) => changeSearch(params, { from: event.target.value })}
          />
          <TextField
            type="date"
            label="To"
            value={params.to ?? ""}
            min={params.from}
            onChange={(event) => changeSearch(params, { to: event.target.value })}
          />
        </div>
        {isSet && (
          <Button size="small" onClick={() => changeSearch(params, { from: undefined, to: undefined })}>
            Search all times
          </Button>
        )}
      </div>
    </Popover>
  );
}

export function describeTime({ from, to }: SearchParams): string {
  const start = startOfDay(from);
  const end = startOfDay(to);
  if (start && end) return `${formatDay(start)} – ${formatDay(end)}`;
  if (start) return `Since ${formatDay(start)}`;
  return end ? `Until ${formatDay(end)}` : "Any time";
}

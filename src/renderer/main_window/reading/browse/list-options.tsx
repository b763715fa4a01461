/*
 * A button with a popover in which the order and the period of a list are chosen. It keeps no
 * state: what it shows comes from the route and the order, and each choice goes straight back
 * through changeView or onOrder. An empty date means no limit on that side.
 */
import { SlidersHorizontal } from "lucide-react";
import { dayBefore } from "../../formats/times.ts";
import { Button } from "../../primitives/button.tsx";
import { Labelled, TextField } from "../../primitives/field.tsx";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Popover } from "../../primitives/popover.tsx";
import { Select } from "../../primitives/select.tsx";
import { type BrowseRoute, changeView } from "./browse-route.ts";
import { ENTRY_ORDERS, type EntryOrder } from "./entry-order.ts";

/**
 * Follows the order in which ENTRY_ORDERS lists its keys. Object.entries gives the keys as plain
 * strings, hence the cast.
 */
const ORDERS = Object.entries(ENTRY_ORDERS).map(([value, { label }]) => ({
  value: value as EntryOrder,
  label,
}));

/**
 * The number of days is turned into a start date at the click. From then on the route holds that
 * date, so the period doesn't move along as days go by.
 */
const PERIODS = [
  { label: "Last 7 days", days: 7 },
  { label: "Last 30 days", days: 30 },
  { label: "Last year", days: 365 },
];

interface ListOptionsProps {
  readonly route: BrowseRoute;
  readonly order: EntryOrder;
  readonly onOrder: (order: EntryOrder) => void;
  /** Their time is that of the appointments. */
  readonly isOfCalendars: boolean;
}

/** The order of the list, and the time that it covers. */
export function ListOptions({ route, order, onOrder, isOfCalendars }: ListOptionsProps) {
  const { from, to } = route;
  // One date is enough to make the button look pressed and to offer "Any time".
  const hasPeriod = from !== "" || to !== "";
  // A date field passes only its own side. The ready periods pass both, with an empty end, or an
  // end chosen earlier would go on cutting them short.
  const setPeriod = (period: { from?: string; to?: string }) => changeView(route, period);
  // Each date bounds the other one's field. An empty one becomes undefined, which leaves the
  // attribute out.
  return (
    <Popover
      label="Order and time"
      align="start"
      className="w-[22rem]"
      trigger={<IconButton icon={SlidersHorizontal} label="Order and time" aria-pressed={hasPeriod} />}
    >
      <div className="flex flex-col gap-4">
        <Labelled label="Order">
          {({ id }) => <Select id={id} value={order} options={ORDERS} onChange={onOrder} />}
        </Labelled>
        <fieldset className="flex flex-col gap-2">
          <legend className="mb-1.5 font-medium">{isOfCalendars ? "Takes place" : "Edited"}</legend>
          <div className="flex gap-2">
            <TextField
              label="From"
              type="date"
              value={from}
              max={to || undefined}
              className="min-w-0 flex-1"
              onChange={({ target }) => setPeriod({ from: target.value })}
            />
            <TextField
              label="To"
              type="date"
              value={to}
              min={from || undefined}
              className="min-w-0 flex-1"
              onChange={({ target }) => setPeriod({ to: target.value })}
            />
          </div>
          <div className="flex flex-wrap gap-1">
            {PERIODS.map(({ label, days }) => (
              <Button
                key={label}
                size="small"
                kind="quiet"
                onClick={() => setPeriod({ from: dayBefore(days), to: "" })}
              >
                {label}
              </Button>
            ))}
            {hasPeriod && (
              <Button size="small" kind="quiet" onClick={() => setPeriod({ from: "", to: "" })}>
                Any time
              </Button>
            )}
          </div>
        </fieldset>
      </div>
    </Popover>
  );
}

import { useQuery } from "@tanstack/react-query";
import { countOf } from "../../formats/numbers.ts";
import { formatMonths } from "../../formats/times.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";
import { findEvents } from "./events-of.ts";

/** "400 events, Mar 2019 – Jun 2024": what a calendar is, in a row or below its name. */
export const CalendarSpan = ({ id }: { readonly id: number }) => useCalendarSpan(id);

/** Missing until it has come, and for anything but a calendar. */
export function useCalendarSpan(id: number | undefined): string | undefined {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "calendar-span", id],
    queryFn: () => describeSpan(vaultId, id!),
    enabled: id !== undefined,
  }).data;
}

async function describeSpan(vaultId: string, id: number): Promise<string> {
  const [first, last] = await Promise.all(
    (["asc", "desc"] as const).map((direction) => findEvents(vaultId, id, { direction, limit: 1 })),
  );
  const count = countOf(first!.total, "event");
  const [from, to] = [first, last].map((page) => page?.events[0]?.event.start);
  return from && to ? `${count}, ${formatMonths(from, to)}` : count;
}

import { ArrowUp } from "lucide-react";
import { useEffect, useState, useSyncExternalStore } from "react";
import type { Store } from "../../bridge/store.ts";
import { formatCount } from "../../formats/numbers.ts";
import type { RowPlace } from "./row-window.ts";

interface NewRowsProps {
  /** That have come above what is in sight, since the list is shown. */
  readonly count: number;
  readonly place: Store<RowPlace>;
  readonly onShow: () => void;
}

/** Tells of rows that came above what one reads, instead of moving that away. */
export function NewRows({ count, place, onShow }: NewRowsProps) {
  const [seen, setSeen] = useState(count);
  const unseen = count - seen;
  const isAmongThem = useSyncExternalStore(place.subscribe, () => place.value.index < unseen);
  useEffect(() => {
    if (isAmongThem || unseen < 0) setSeen(count);
  }, [isAmongThem, unseen, count]);
  if (unseen <= 0) return null;
  return (
    <button
      type="button"
      onClick={onShow}
      className="absolute top-2 left-1/2 z-20 flex h-7 -translate-x-1/2 animate-appear items-center gap-1.5 rounded-full border border-border-default bg-surface-0 px-3 text-xs font-medium shadow-floating hover:bg-surface-2 dark:bg-surface-2"
    >
      <ArrowUp aria-hidden className="size-3.5" />
      <span role="status">{formatCount(unseen)} new</span>
    </button>
  );
}

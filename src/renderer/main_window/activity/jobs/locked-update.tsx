import { CalendarClock } from "lucide-react";
import { Badge } from "../../primitives/badge.tsx";
import { KEYS_ARE_LOCKED } from "../../settings/tokens/keys-are-locked.ts";
import { UnlockButton } from "../../settings/tokens/unlock-button.tsx";

/** A scheduled update that is due, and begins as soon as the user has unlocked their keys. */
export const LockedUpdate = ({ name }: { readonly name: string }) => (
  <li aria-label={name} className="flex gap-3 px-2 py-2">
    <CalendarClock aria-hidden className="mt-1.5 size-4 shrink-0 text-text-tertiary" />
    <div className="min-w-0 flex-1">
      <div className="flex min-h-7 flex-wrap items-center gap-x-2.5 gap-y-1">
        <span className="max-w-full truncate font-medium">{name}</span>
        <Badge tone="warning">Needs you</Badge>
      </div>
      <p className="mb-2 text-text-secondary">{KEYS_ARE_LOCKED}</p>
      <UnlockButton size="small" />
    </div>
  </li>
);

/*
 * Shows something that could be cleared, as a title with a hint beside one button, and whatever
 * children it is given underneath. It holds no state: a press only calls onAsk, and the caller
 * decides what opens.
 */
import type { ReactNode } from "react";
import { Button } from "../primitives/button.tsx";

interface OfferProps {
  readonly title: string;
  readonly hint: string;
  readonly label: string;
  readonly onAsk: () => void;
  readonly children?: ReactNode;
}

/** Something that could go, and the way to it. */
export const Offer = ({ title, hint, label, onAsk, children }: OfferProps) => (
  <div>
    <div className="flex flex-wrap items-start justify-between gap-x-6 gap-y-2">
      <div className="min-w-0 flex-[1_1_12rem]">
        <p className="font-medium wrap-anywhere">{title}</p>
        <p className="mt-0.5 text-text-tertiary">{hint}</p>
      </div>
      <Button onClick={onAsk}>{label}</Button>
    </div>
    {children}
  </div>
);

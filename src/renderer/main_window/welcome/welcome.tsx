/*
 * Leads through the steps of the first start and remembers how far the user has come. The current
 * index picks the step, the progress list and the text for narrow windows. Steps save their own
 * input and then call onNext or onBack, which move the index and store it, so that a restart can
 * resume there.
 */
import { Check } from "lucide-react";
import { useEffect, useState } from "react";
import { SettingsLegacyIpcChannel } from "../../../../shared/channels/settings-legacy.ts";
import mark from "../assets/mark.svg";
import { ask } from "../bridge/ask.ts";
import { writeLog } from "../bridge/write-log.ts";
import { cx } from "../primitives/cx.ts";
import { useAccount } from "../queries/account.ts";
import { PrivacyStep } from "./privacy-step.tsx";
import { VaultStep } from "./vault-step.tsx";
import { YouStep } from "./you-step.tsx";

/**
 * The position in this list is what gets stored as onboarding_step, so reordering or inserting
 * steps changes where a half-finished welcome resumes. The names serve as React keys and must
 * differ.
 */
const STEPS = [
  { name: "You", Step: YouStep },
  { name: "Your vault", Step: VaultStep },
  { name: "Your privacy", Step: PrivacyStep },
] as const;

/** The first start: who the user is, where the vault lives, what leaves the computer. */
export function Welcome() {
  const { user } = useAccount();
  // Keeps a stored step within the list: with three steps, 7 becomes 2 and −1 becomes 0. The
  // stored value is read at mounting; later changes to the user don't move the step.
  const [current, setCurrent] = useState(Math.min(Math.max(user.onboarding_step, 0), STEPS.length - 1));
  useEffect(() => {
    document.title = "Welcome – Kestrune";
  }, []);
  // Moves at once and stores the step in the background. A failure is merely logged, because it
  // costs the user nothing now.
  const goToStep = (index: number) => {
    setCurrent(index);
    ask(SettingsLegacyIpcChannel.SET_ONBOARDING, { onboarding_step: index }).catch((error) =>
      writeLog("warn", "The next start will begin with an earlier step of the welcome", { error }),
    );
  };
  // The index stays in range since the start is clamped, the first step ignores onBack and the
  // last ignores onNext. A new step at either end must keep to that. Below, the key mounts each
  // step afresh, so the form's focus effect runs again and no error is carried over.
  const { Step } = STEPS[current]!;
  return (
    <div className="flex h-full">
      <aside className="hidden w-64 shrink-0 flex-col border-r border-border-subtle bg-sidebar px-6 py-8 lg:flex">
        <div className="flex items-center gap-2.5">
          <img src={mark} alt="" className="size-7" />
          <span className="text-lg font-semibold">Kestrune</span>
        </div>
        <Progress current={current} />
      </aside>
      <main className="min-w-0 flex-1 overflow-y-auto">
        <div className="mx-auto w-full max-w-xl px-8 tight:px-4 pt-[clamp(1.5rem,30vh-8rem,9rem)] pb-8">
          <p className="mb-4 text-text-tertiary lg:hidden">
            Step {current + 1} of {STEPS.length}
          </p>
          <Step key={current} onNext={() => goToStep(current + 1)} onBack={() => goToStep(current - 1)} />
        </div>
      </main>
    </div>
  );
}

/**
 * Steps before the current one get a check, the others their number counted from 1. With current
 * at 1, the list shows a check, 2 and 3.
 */
const Progress = ({ current }: { current: number }) => (
  <ol aria-label="Steps" className="mt-10 flex flex-col gap-3">
    {STEPS.map(({ name }, index) => (
      <li
        key={name}
        aria-current={index === current ? "step" : undefined}
        className={cx(
          "flex items-center gap-3",
          index === current ? "font-medium text-text-primary" : "text-text-tertiary",
        )}
      >
        <span
          className={cx(
            "flex size-5 items-center justify-center rounded-full text-xs tabular-nums",
            index === current ? "bg-accent-primary text-text-inverse" : "bg-surface-3 text-text-secondary",
          )}
        >
          {index < current ? <Check aria-label="Done" className="size-3" /> : index + 1}
        </span>
        {name}
      </li>
    ))}
  </ol>
);

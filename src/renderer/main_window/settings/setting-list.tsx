import type { ReactNode } from "react";

interface SettingsPageProps {
  readonly title: string;
  readonly description?: ReactNode;
  readonly children: ReactNode;
}

/** One section of the settings. */
export const SettingsPage = ({ title, description, children }: SettingsPageProps) => (
  <section aria-label={title}>
    <h2 className="text-lg font-semibold">{title}</h2>
    {description && <p className="mt-1 text-text-secondary">{description}</p>}
    <div className="mt-6 flex flex-col gap-9">{children}</div>
  </section>
);

interface SettingGroupProps {
  readonly title?: string;
  readonly description?: ReactNode;
  readonly actions?: ReactNode;
  readonly children: ReactNode;
}

/** Settings that belong together, one below the other. */
export const SettingGroup = ({ title, description, actions, children }: SettingGroupProps) => (
  <section aria-label={title}>
    {title && (
      <header className="mb-1 flex flex-wrap items-end justify-between gap-x-4 gap-y-2">
        <div className="min-w-0 flex-[1_1_16rem]">
          <h3 className="text-base font-semibold">{title}</h3>
          {description && <div className="mt-0.5 text-text-secondary">{description}</div>}
        </div>
        {actions}
      </header>
    )}
    <div className="divide-y divide-border-subtle *:py-4 *:first:pt-3">{children}</div>
  </section>
);

interface SettingRowProps {
  readonly label: ReactNode;
  readonly hint?: ReactNode;
  /** The control, or what there is to say. */
  readonly children?: ReactNode;
}

/** What a setting or fact is on the left, and how to change it on the right. */
export const SettingRow = ({ label, hint, children }: SettingRowProps) => (
  <div className="flex flex-wrap items-start justify-between gap-x-6 gap-y-2.5">
    <div className="min-w-0 flex-[1_1_16rem]">
      <div className="font-medium">{label}</div>
      {hint && <div className="mt-0.5 break-words text-text-tertiary">{hint}</div>}
    </div>
    {children && <div className="flex max-w-full flex-wrap items-center gap-2">{children}</div>}
  </div>
);

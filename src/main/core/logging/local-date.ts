/** The day on the local calendar, as in the names of log files: "2024-05-31". */
export function localDate(time: Date): string {
  const twoDigits = (value: number) => String(value).padStart(2, "0");
  return `${time.getFullYear()}-${twoDigits(time.getMonth() + 1)}-${twoDigits(time.getDate())}`;
}

/** "1 item", "2 items": Chinese needs no such thing. */
export function counted(count: number, item: string): string {
  return `${count} ${item}${count === 1 ? "" : "s"}`;
}

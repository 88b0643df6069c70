/** "1 item", "2 items": for English texts, since Chinese has no plural. */
export function counted(count: number, item: string): string {
  return `${count} ${item}${count === 1 ? "" : "s"}`;
}

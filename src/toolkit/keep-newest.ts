/**
 * Sets an entry; when there are more than `most` then, the oldest one goes. An entry that was there stays in its place:
 * whoever deletes it first makes it the newest.
 */
export function keepNewest<K, V>(entries: Map<K, V>, key: K, value: V, most: number): void {
  entries.set(key, value);
  if (entries.size > most) entries.delete(entries.keys().next().value!);
}

/**
 * Small secrets, encrypted at rest.
 *
 * `read` answers null for an absent entry. While the store can't be read now (the device is locked, the key
 * is out of reach), every call fails with the code "unavailable", and the entries are still there. An entry
 * that can't be decrypted fails with "damaged": the others are well, and a new value may take its place.
 */
export interface SecureStore {
  read(key: string): Promise<string | null>;
  write(key: string, value: string): Promise<void>;
  remove(key: string): Promise<void>;
}

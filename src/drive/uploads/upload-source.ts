/** A file of this device that is to be uploaded. */
export interface UploadSource {
  readonly path: string;
  readonly name: string;
  /** In bytes. */
  readonly size: number;
  readonly contentType: string | null;
}

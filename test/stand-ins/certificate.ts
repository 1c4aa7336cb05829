import { setDefaultCACertificates } from 'node:tls';

/** Lets local HTTPS servers speak for WhatsApp and Meta. Worth nothing elsewhere: only tests trust it. */
export const certificate = `-----BEGIN CERTIFICATE-----
MIIB1TCCAXugAwIBAgIUD+1f8Ms2m09fFn8ZJOGWPLevc2MwCgYIKoZIzj0EAwIw
HTEbMBkGA1UEAwwSU3RhbmQtaW4gZm9yIHRlc3RzMCAXDTI2MTIzMTA3MDUwMloY
DzIxMjYxMjA3MDcwNTAyWjAdMRswGQYDVQQDDBJTdGFuZC1pbiBmb3IgdGVzdHMw
WTATBgcqhkjOPQIBBggqhkjOPQMBBwNCAATWGz7uFpGs2RzgEd0Vr0v92ANxXKlX
Ju8a1zimrwMsOQNErXJEexBajJBJk4bU95YBZKXdqmq43/KHas1RGFoHo4GWMIGT
MB0GA1UdDgQWBBSJ7MJRk5cC8agEnzcX9ZcTCMzVejAfBgNVHSMEGDAWgBSJ7MJR
k5cC8agEnzcX9ZcTCMzVejBABgNVHREEOTA3ghB3ZWIud2hhdHNhcHAuY29tghJn
cmFwaC5mYWNlYm9vay5jb22CCWxvY2FsaG9zdIcEfwAAATAPBgNVHRMBAf8EBTAD
AQH/MAoGCCqGSM49BAMCA0gAMEUCIBjEO20xeaR4AoIHZETGAHUZ36FQ0SS64EXq
wE9xEjwCAiEA3bBCgFHDaRKH+Gb3k+1V9kWk7yrbViCCMMmTEf/zty8=
-----END CERTIFICATE-----`;

export const certificateKey = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQg+1bG5/j3yFxZG/tg
4LCciFNP8YsTQLo6utf7qbfg292hRANCAATWGz7uFpGs2RzgEd0Vr0v92ANxXKlX
Ju8a1zimrwMsOQNErXJEexBajJBJk4bU95YBZKXdqmq43/KHas1RGFoH
-----END PRIVATE KEY-----`;

/** Makes this test file's own clients accept the certificate. */
export function trustStandIns(): void {
  setDefaultCACertificates([certificate]);
}

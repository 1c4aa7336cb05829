import { setDefaultCACertificates } from 'node:tls';

/** Lets local HTTPS servers speak for WhatsApp and Meta. Worth nothing elsewhere: only tests trust it. */
export const certificate = `-----BEGIN CERTIFICATE-----
MIIB6DCCAY2gAwIBAgIUB408q5khHxWZCpTzUjgvKcMmxlAwCgYIKoZIzj0EAwIw
HTEbMBkGA1UEAwwSU3RhbmQtaW4gZm9yIHRlc3RzMCAXDTI3MDEwMTEzMzQyM1oY
DzIxMjYxMjA4MTMzNDIzWjAdMRswGQYDVQQDDBJTdGFuZC1pbiBmb3IgdGVzdHMw
WTATBgcqhkjOPQIBBggqhkjOPQMBBwNCAATWGz7uFpGs2RzgEd0Vr0v92ANxXKlX
Ju8a1zimrwMsOQNErXJEexBajJBJk4bU95YBZKXdqmq43/KHas1RGFoHo4GoMIGl
MB0GA1UdDgQWBBSJ7MJRk5cC8agEnzcX9ZcTCMzVejAfBgNVHSMEGDAWgBSJ7MJR
k5cC8agEnzcX9ZcTCMzVejAPBgNVHRMBAf8EBTADAQH/MFIGA1UdEQRLMEmCEHdl
Yi53aGF0c2FwcC5jb22CEG1tZy53aGF0c2FwcC5uZXSCEmdyYXBoLmZhY2Vib29r
LmNvbYIJbG9jYWxob3N0hwR/AAABMAoGCCqGSM49BAMCA0kAMEYCIQDytxQpLIEW
+0uX1zGuQpiBksxjQyT57RD7c7PeLt8c/AIhAI0zUMDRgCJ6sBq8f3YS6Uc78DlZ
kiZPsHpApcuderLZ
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

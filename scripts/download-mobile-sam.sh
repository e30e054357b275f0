#!/bin/sh
# Fetches the models for selection by points, and any others that are missing.
exec node "$(dirname "$0")/prepare-models.mjs"

// The export component: takes a job's properties and runs its export.
#pragma once

#include "encoder/KavelEncoder.h"

std::unique_ptr<KavelExportComponent> NewExportComponent();

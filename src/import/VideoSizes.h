// Headers of movies that state another size than that of their pictures.
#pragma once

class Movie;

/// Sample descriptions get the size that the pictures really have; what a track says of their shape stays.
/// Some describe square pixels though the coded ones are wide: there the stated size is the one to show, and
/// stays.
void CorrectVideoSizes(Movie& movie);
